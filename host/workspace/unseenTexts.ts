import { createHash } from 'node:crypto';
import type { ProjectFileChange } from '../../shared/records/file';
import type { RunEvent } from '../../shared/records/runEvent';
import { textBefore } from './revertChanges';

function hashBefore(change: ProjectFileChange): string | undefined {
  const text = change.previousHash === undefined ? textBefore(change) : undefined;
  return text === undefined ? change.previousHash : createHash('sha256').update(text).digest('hex');
}

/** The texts that a run has read, by their files. */
function textsRead(events: readonly RunEvent[]): ReadonlyMap<string, ReadonlySet<string>> {
  const read = new Map<string, Set<string>>();
  for (const event of events) {
    if (event.type !== 'read') continue;
    for (const [index, path] of event.paths.entries()) {
      const hash = event.hashes?.[index];
      if (hash) read.set(path, (read.get(path) ?? new Set()).add(hash));
    }
  }
  return read;
}

/**
 * The files that runs have changed without knowing what others had written there: a name replaced in all
 * chapters tells nobody what stands in them.
 */
export function listUnseenFiles(runs: readonly (readonly RunEvent[])[]): ReadonlySet<string> {
  const known = new Map<string, ReadonlySet<string>>();
  const last = new Map<string, string>();
  for (const events of runs) {
    const read = textsRead(events);
    const changes = events.flatMap((event) => (event.type === 'file-change' ? event.changes : []));
    const changed = new Set(changes.map(({ path }) => path));
    for (const change of changes) {
      const { path, action, nextHash } = change;
      const isKnown = (hash: string | undefined) =>
        // What an older record cannot tell counts as known.
        hash === undefined || known.get(path)?.has(hash) || read.get(path)?.has(hash);
      const isSeen =
        action !== 'modify' || !known.has(path) || isKnown(nextHash) || isKnown(hashBefore(change));
      known.set(path, new Set(isSeen && nextHash ? [nextHash] : []));
      if (nextHash) last.set(path, nextHash);
    }
    for (const [path, hashes] of read) {
      if (!changed.has(path)) known.set(path, new Set([...(known.get(path) ?? []), ...hashes]));
    }
  }
  return new Set([...last].flatMap(([path, hash]) => (known.get(path)?.has(hash) ? [] : [path])));
}
