import { classes } from './classes';

/** A folder with a longer name gives way first when the line gets narrow. */
const SHORT_FOLDER = 4;
/** Of a longer name so much gives way last: （上） or 第二部, and the kind of a file. */
const SHORT_NAME = 8;
const KEPT_END = /.{0,4}(?:\.\w+)?$/su;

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
  const name = path.slice(nameAt);
  const cut = name.length > SHORT_NAME ? name.search(KEPT_END) : 0;
  return (
    <span className={classes('name', className)} title={path}>
      {folder && (
        <span className={classes('cut', folder.length > SHORT_FOLDER ? 'folder' : 'kept')}>
          {folder}
        </span>
      )}
      {cut > 0 && <span className="cut">{name.slice(0, cut)}</span>}
      <span className="cut kept">{name.slice(cut)}</span>
    </span>
  );
}
