import type { BookLedger, LedgerSourceFile } from './records/bookLedger';

export const completedRuns = ({ deconstruction }: BookLedger) =>
  deconstruction.runs.filter(({ phase }) => phase === 'completed');

/**
 * The texts of a book up to the last chapter that was taken apart. They have to stay where they are:
 * results name chapters by their numbers.
 */
export function analysedFiles(ledger: BookLedger): readonly LedgerSourceFile[] {
  const ends = completedRuns(ledger).map(({ scope }) => scope?.to ?? Number.POSITIVE_INFINITY);
  const last = Math.max(0, ...ends);
  return ledger.source.files.filter(
    ({ state, fromGlobalNo }) => state === 'active' && fromGlobalNo <= last,
  );
}
