import type { ArchiveRole, CanonStatus, RoleKind } from '../../../shared/records/archive';
import type { Option } from '../../kit/Choice';
import { type Keyed, withKeys } from '../pieces/withKeys';

export const ROLE_FILTERS: readonly Option<'all' | RoleKind>[] = [
  { value: 'all', label: '全部' },
  { value: 'lead', label: '主角' },
  { value: 'support', label: '配角' },
  { value: 'villain', label: '反派' },
  { value: 'idea', label: '构思' },
];

const KIND_LABELS: Readonly<Record<RoleKind, string>> = {
  lead: '主角',
  support: '配角',
  villain: '反派',
  idea: '构思',
};

/** Whoever has no part yet plays a supporting one. */
export const roleKindOf = ({ kind = 'support' }: Pick<ArchiveRole, 'kind'>): RoleKind =>
  Object.hasOwn(KIND_LABELS, kind) ? kind : 'support';

export const roleKindLabel = (role: Pick<ArchiveRole, 'kind'>): string =>
  KIND_LABELS[roleKindOf(role)];

export const roleStatusLabel = (status: CanonStatus | undefined): string =>
  status === 'idea' ? '构思' : '正典';

/** The people of the work. Two of them may bear one name. */
export const rolesWithKeys = (
  roles: readonly ArchiveRole[] | undefined,
): readonly Keyed<ArchiveRole>[] => withKeys(roles, ({ name }) => name);
