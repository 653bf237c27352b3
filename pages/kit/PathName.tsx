import { classes } from './classes';

/** A folder with a longer name gives way first when the line gets narrow. */
const SHORT_FOLDER = 4;
/** So much of a name gives way last: the kind of the file, and （上） or （下）. */
const KEPT_END = 8;

/**
 * A path or a title on one line, cut in the middle of its name: the number of a chapter stands before that,
 * and the part behind.
 */
export function PathName({
  path,
  className,
}: {
  readonly path: string;
  readonly className?: string;
}) {
  const nameAt = Math.max(0, path.lastIndexOf('/'));
  const folder = path.slice(0, nameAt);
  const name = Array.from(path.slice(nameAt));
  const cut = Math.max(0, name.length - KEPT_END);
  return (
    <span className={classes('name', className)} title={path}>
      {folder && (
        <span className={classes('cut', folder.length > SHORT_FOLDER ? 'folder' : 'kept')}>
          {folder}
        </span>
      )}
      {cut > 0 && <span className="cut">{name.slice(0, cut).join('')}</span>}
      <span className="cut kept">{name.slice(cut).join('')}</span>
    </span>
  );
}
