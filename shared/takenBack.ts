import type { ProjectFileChange } from './records/file';

const opposite = { create: 'delete', delete: 'create', modify: 'modify' } as const;

/** What an undo does to a file is a change as well, the other way round. */
export const takenBack = <T extends ProjectFileChange>(change: T): T => ({
  ...change,
  action: opposite[change.action],
  previousContent: change.nextContent,
  nextContent: change.previousContent,
  previousHash: change.nextHash,
  nextHash: change.previousHash,
});
