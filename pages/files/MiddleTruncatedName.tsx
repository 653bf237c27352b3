/** Where a name may be cut: what follows stays visible however narrow the line gets. */
export function splitName(name: string, kind: 'file' | 'directory'): readonly [string, string] {
  const point = kind === 'file' ? name.lastIndexOf('.') : -1;
  if (point > 0 && point < name.length - 1) return [name.slice(0, point), name.slice(point)];
  const longest = kind === 'file' ? 10 : 14;
  return name.length > longest ? [name.slice(0, -10), name.slice(-10)] : [name, ''];
}

/** A name on one line, cut in the middle. */
export function MiddleTruncatedName({
  name,
  kind,
}: {
  readonly name: string;
  readonly kind: 'file' | 'directory';
}) {
  const [start, end] = splitName(name, kind);
  return (
    <span className="name" title={name}>
      <span className="cut">{start}</span>
      {end}
    </span>
  );
}
