import { volumeNumber } from '../../../lib/archive/plotVolumes';
import { inEachList, thingsIn } from '../../../lib/archive/told';
import { isRecord, listOf } from '../../../shared/jsonValues';
import type { ProjectArchive, ProjectDomain } from '../../../shared/records/archive';
import { rowsIn } from './rows';

/**
 * An older program did not keep what the documents had told. Whatever a document told of had a heading of that name
 * there, and lists noted what the agent had left out of them.
 */
export function withTold(stored: ProjectDomain, documents: ProjectArchive): ProjectDomain {
  if (stored.told) return stored;
  const { settings, characters, plot } = stored.archive;
  const lists: readonly unknown[] = [settings, characters, plot, ...(plot?.volumes ?? [])];
  const leftOut = new Set(lists.flatMap((list) => (isRecord(list) ? listOf(list.leftOut) : [])));
  const [known, now, rows] = [thingsIn(stored.archive), thingsIn(documents), rowsIn(documents)];
  const told = inEachList((list) => [
    ...known[list].filter(({ name, source }) => source?.heading.includes(name)),
    ...now[list].flatMap((thing, at) => {
      const { name, title } = rows[list][at] ?? {};
      // The agent has put the volumes in the place of an outline of them all.
      const number = thing.within === '' ? (volumeNumber(title) ?? 0) : undefined;
      const isOutline = number === 0 && known.volumes.length > 0;
      const key = number === undefined ? thing.key : `vol${number}`;
      return isOutline || leftOut.has(name ?? title) ? { ...thing, key } : [];
    }),
  ]);
  return { ...stored, told };
}
