import type { ArchiveRole } from '../../../shared/records/archive';
import { plainTitle } from '../../reading/document/documentText';
import { Facts, SourceNote } from '../pieces/Facts';
import { MarkdownBlock } from '../pieces/MarkdownBlock';
import { withKeys } from '../pieces/withKeys';
import style from './RoleDetail.module.css';
import { roleKindLabel, roleStatusLabel } from './roles';

/** The agent writes a relation on one of the two rows, mostly on that of the lead. */
const toldByOthers = ({ name, relations: own = [] }: ArchiveRole, roles: readonly ArchiveRole[]) =>
  roles
    .filter((other) => other.name !== name && !own.some(({ target }) => target === other.name))
    .flatMap((other) =>
      (other.relations ?? [])
        .filter(({ target }) => target === name)
        .map((relation) => ({ ...relation, target: `${other.name} →` })),
    );

/** All that the archive knows of one person. */
export function RoleDetail({
  role,
  roles = [],
}: {
  readonly role: ArchiveRole;
  readonly roles?: readonly ArchiveRole[];
}) {
  const { name, title, motivation, arc, source } = role;
  // Somebody may have been struck since.
  const own = role.relations?.filter(({ target }) => roles.some((other) => other.name === target));
  const relations = [...(own ?? []), ...toldByOthers(role, roles)];
  return (
    <>
      <p className="drawer-lead">
        {name}
        {title && <span> · {plainTitle(title)}</span>}
      </p>
      <Facts
        rows={[
          ['归类', roleKindLabel(role)],
          ['状态', roleStatusLabel(role.status)],
          ['定位', title],
          ['动机', motivation],
        ]}
      />
      {arc && (
        <>
          <h3 className="label">人物弧</h3>
          <MarkdownBlock text={arc} />
        </>
      )}
      <h3 className="label">关系</h3>
      {relations.length > 0 ? (
        <ul className={style.relations}>
          {withKeys(relations, ({ target }) => target).map(({ key, entry }) => (
            <li key={key}>
              <b>{entry.target}</b>
              <span>{entry.type}</span>
              <small>{roleStatusLabel(entry.status)}</small>
            </li>
          ))}
        </ul>
      ) : (
        <p className="muted">还没有登记关系</p>
      )}
      <SourceNote source={source} />
    </>
  );
}
