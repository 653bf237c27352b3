import { createHash } from 'node:crypto';

/** Enough to tell whether somebody still says the same. */
export const digestOf = (value: unknown): string =>
  createHash('sha256').update(JSON.stringify(value)).digest('base64url').slice(0, 12);

type Said = Readonly<Record<string, string>>;

/** What the documents say of one of their rows, but for its name and place. */
export function saidOf<Row extends object>(
  row: Row | undefined,
  members: readonly (keyof Row)[],
): Said {
  const said = members.flatMap((member) =>
    row?.[member] === undefined ? [] : [[member, digestOf(row[member])]],
  );
  return Object.fromEntries(said);
}

/** A row that says what it has only taken over from the documents as they say it now. */
export function followSaid<Row extends object>(
  row: Row,
  members: readonly (keyof Row)[],
  before: Said = {},
  now?: Row,
): Row {
  const repeated = Object.entries(saidOf(row, members)).filter(
    ([member, digest]) => digest === before[member],
  );
  const said = repeated.map(([member]) => [member, now?.[member as keyof Row]]);
  return { ...row, ...Object.fromEntries(said) };
}
