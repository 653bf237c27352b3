import { ROLE_KINDS, ROLE_LABELS } from '../../../shared/characterGraph';
import type { ArchiveRole, CanonStatus, RoleKind } from '../../../shared/records/archive';
import type { Option } from '../../kit/Choice';
import { type Keyed, withKeys } from '../pieces/withKeys';

export const ROLE_FILTERS: readonly Option<'all' | RoleKind>[] = [
  { value: 'all', label: '全部' },
  ...ROLE_KINDS.map((value) => ({ value, label: ROLE_LABELS[value] })),
];

/** Whoever has no part yet plays a supporting one. */
export const roleKindOf = ({ kind = 'support' }: Pick<ArchiveRole, 'kind'>): RoleKind =>
  Object.hasOwn(ROLE_LABELS, kind) ? kind : 'support';

export const roleKindLabel = (role: Pick<ArchiveRole, 'kind'>): string =>
  ROLE_LABELS[roleKindOf(role)];

export const roleStatusLabel = (status: CanonStatus | undefined): string =>
  status === 'idea' ? '构思' : '正典';

/** The people of the work. Two of them may bear one name. */
export const rolesWithKeys = (
  roles: readonly ArchiveRole[] | undefined,
): readonly Keyed<ArchiveRole>[] => withKeys(roles, ({ name }) => name);
