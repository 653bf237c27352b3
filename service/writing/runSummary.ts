import { manuscriptWordsDelta } from '../../shared/wordCounts';
import type { CloudFile, CloudRevision, CloudRun, StoredRun } from './works';

/** What a run did to the work, by its documents before and after. */
export function summarizeRun(
  { created_at, completed_at }: CloudRun,
  before: CloudRevision['files'],
  after: CloudRevision['files'],
): StoredRun['summary'] {
  const changed = Object.entries(after).filter(([path, file]) => before[path] !== file);
  const textOfFile = (file?: CloudFile) => (typeof file === 'string' ? file : '');
  return {
    durationMs: Math.max(0, Date.parse(completed_at ?? created_at) - Date.parse(created_at)),
    changedFiles: changed.length,
    wordsDelta: manuscriptWordsDelta(
      changed.map(([path, file]) => ({
        path,
        previousContent: textOfFile(before[path]),
        nextContent: textOfFile(file),
      })),
    ),
  };
}
