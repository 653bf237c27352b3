import { classes } from './classes';

/** So much of a name gives way last when the line gets narrow: the kind of the file, and （上） or （下）. */
const KEPT_END = 8;

/** A path or a title on one line, cut in the middle: its end tells files apart. */
export function PathName({
  path,
  className,
}: {
  readonly path: string;
  readonly className?: string;
}) {
  const letters = Array.from(path);
  const cut = Math.max(0, letters.length - KEPT_END);
  return (
    <span className={classes('name', className)} title={path}>
      {cut > 0 && <span className="cut">{letters.slice(0, cut).join('')}</span>}
      <span className="cut">{letters.slice(cut).join('')}</span>
    </span>
  );
}
