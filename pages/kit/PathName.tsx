import { classes } from './classes';

/** So much of a path gives way last when the line gets narrow. */
const KEPT_END = 18;

/** A path on one line, cut in the middle: its end tells files apart. */
export function PathName({
  path,
  className,
}: {
  readonly path: string;
  readonly className?: string;
}) {
  const letters = Array.from(path);
  const cut = letters.length > 2 * KEPT_END ? letters.length - KEPT_END : 0;
  return (
    <span className={classes('name', className)} title={path}>
      {cut > 0 && <span className="cut">{letters.slice(0, cut).join('')}</span>}
      <span className="cut">{letters.slice(cut).join('')}</span>
    </span>
  );
}
