import type { ProjectFileChange } from '../../shared/records/file';
import type { RunEvent, RunEventOf } from '../../shared/records/runEvent';

/** Of two who wrote at the same time, neither knows whose text came last, unless it has read it. */
export const isWrittenAlone = ({ hasOtherWriter, isPartlyUnseen }: ProjectFileChange) =>
  !hasOtherWriter && !isPartlyUnseen;

/** What a run has changed, also by commands beside another run, as long as nobody else has written there. */
export const ownChangesOf = ({
  changes,
  unattributedChanges = [],
}: Pick<RunEventOf<'file-change'>, 'changes' | 'unattributedChanges'>): ProjectFileChange[] => [
  ...changes,
  ...unattributedChanges.filter(isWrittenAlone),
];

export const ownChangesIn = (events: readonly RunEvent[]): ProjectFileChange[] =>
  events.flatMap((event) => (event.type === 'file-change' ? ownChangesOf(event) : []));
