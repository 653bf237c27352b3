import type { AccountUser } from '../../shared/records/account';

/** An empty name that the author has chosen counts as one. */
export const displayNameOf = ({ nickname, phone, email }: AccountUser): string =>
  nickname ?? phone ?? email ?? '已登录用户';
