import { memo, useState } from 'react';
import { findDomainSectionSpec } from '../../../shared/pageViews';
import type { ArchiveRole, RoleKind } from '../../../shared/records/archive';
import { Section, SectionNone } from '../../kit/Section';
import { plainTitle } from '../../reading/document/documentText';
import { Filters } from '../pieces/Filters';
import style from './RoleLibrary.module.css';
import { ROLE_FILTERS, roleKindLabel, roleKindOf, rolesWithKeys } from './roles';

const KIND_MARKS: Readonly<Record<RoleKind, string>> = {
  lead: 'tag',
  support: 'faint',
  villain: 'tag',
  idea: 'tag tag-idea',
};

function RoleCard({ role, onOpen }: { readonly role: ArchiveRole; readonly onOpen: () => void }) {
  return (
    <button type="button" className={style.role} onClick={onOpen}>
      <b className="named cut">{role.name}</b>
      <span className={KIND_MARKS[roleKindOf(role)]}>{roleKindLabel(role)}</span>
      {role.title && <span className={style.what}>{plainTitle(role.title)}</span>}
      {role.motivation && (
        <span className={`clamp-2 fine ${style.why}`}>动机：{role.motivation}</span>
      )}
    </button>
  );
}

/** Everybody in the work, to be looked up by the part that they play. */
export const RoleLibrary = memo(function RoleLibrary({
  roles,
  onOpenRole,
}: {
  readonly roles: readonly ArchiveRole[] | undefined;
  readonly onOpenRole: (key: string) => void;
}) {
  const [filter, setFilter] = useState<'all' | RoleKind>('all');
  const shown = rolesWithKeys(roles).filter(
    ({ entry }) => filter === 'all' || roleKindOf(entry) === filter,
  );
  return (
    <Section
      title={findDomainSectionSpec('characters', 'roles')?.label ?? '人物库'}
      sub="按主角／配角／反派区分 · 点人物看详细介绍"
    >
      {roles?.length ? (
        <>
          <Filters
            label="按归类筛选人物"
            options={ROLE_FILTERS}
            value={filter}
            onChange={setFilter}
          />
          {shown.length > 0 ? (
            <div className={style.roles}>
              {shown.map(({ key, entry }) => (
                <RoleCard key={key} role={entry} onOpen={() => onOpenRole(key)} />
              ))}
            </div>
          ) : (
            <SectionNone>这一类还没有人物</SectionNone>
          )}
        </>
      ) : (
        <SectionNone>还没有人物档案</SectionNone>
      )}
    </Section>
  );
});
