import { basename } from 'node:path';
import { isActiveDeconstructionPhase } from '../../shared/bookDeconstructionProgress';
import type { DeconstructionStatus } from '../../shared/records/deconstruction';
import { isFolder } from '../disk/existence';
import { writeJsonFileAtomically } from '../disk/jsonFiles';
import { rebuildLedger } from './ledger';
import { bookNames, bookRootPath, inBookTurn, isFolderName } from './library';
import { readStatus, runDirOf, statusPath } from './runFiles';

/** The runs that this host has started, or found without their agents when it began. */
const activeRuns = new Map<string, DeconstructionStatus>();

export const heldRuns = (): readonly DeconstructionStatus[] => [...activeRuns.values()];

/** The runs whose agents are at work for this host. */
export const runsAtWork = (): readonly DeconstructionStatus[] =>
  heldRuns().filter(({ phase, interrupted }) => isActiveDeconstructionPhase(phase) && !interrupted);

export const heldStatus = (runId: string) => activeRuns.get(runId);

const bookNameOf = ({ bookRoot = '' }: DeconstructionStatus) => basename(bookRoot);

/**
 * Keeps a status, and tells it to the disk and the ledger; only inside the book's turn. The record can
 * be made again from the results, so that a full disk stops no run; a deleted run gets none.
 */
export async function keepStatus(status: DeconstructionStatus): Promise<DeconstructionStatus> {
  activeRuns.set(status.runId, status);
  const runDir = status.bookRoot && runDirOf(status.bookRoot, status.runId);
  if (runDir && (await isFolder(runDir))) {
    await writeJsonFileAtomically(statusPath(runDir), status).catch(() => {});
    await rebuildLedger(bookNameOf(status)).catch(() => {});
  }
  return status;
}

/** Changes the status of a run that this host knows, by what it is when its turn comes. */
export async function updateDeconstructionStatus(
  runId: string,
  change: (
    status: DeconstructionStatus,
  ) =>
    | Promise<Partial<DeconstructionStatus> | undefined>
    | Partial<DeconstructionStatus>
    | undefined,
): Promise<DeconstructionStatus | null> {
  const known = activeRuns.get(runId);
  if (!known) return null;
  return inBookTurn(bookNameOf(known), async () => {
    const status = activeRuns.get(runId) ?? known;
    const patch = await change(status);
    return patch ? keepStatus({ ...status, ...patch }) : status;
  });
}

/** The status of any run; those of earlier starts lie with their books. */
export async function getDeconstructionStatus(runId: string): Promise<DeconstructionStatus | null> {
  const held = activeRuns.get(runId);
  if (held) return held;
  if (!isFolderName(runId)) return null;
  for (const bookName of await bookNames()) {
    const status = await readStatus(runDirOf(bookRootPath(bookName), runId));
    if (status) return status;
  }
  return null;
}

/** Answers whether there was anything to cancel. */
export async function markCancelled(runId: string): Promise<boolean> {
  let isMarked = false;
  await updateDeconstructionStatus(runId, ({ phase }) => {
    isMarked = isActiveDeconstructionPhase(phase);
    return isMarked ? { phase: 'cancelled' } : undefined;
  });
  return isMarked;
}
