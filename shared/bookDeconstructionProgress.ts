import type { DeconstructionPhase, DeconstructionStage } from './records/deconstruction';

/** Only runs in one of these count as running anywhere. */
export const ACTIVE_DECONSTRUCTION_PHASES: readonly DeconstructionPhase[] = [
  'pending',
  'splitting',
  'running',
];

export const isActiveDeconstructionPhase = (phase: DeconstructionPhase): boolean =>
  ACTIVE_DECONSTRUCTION_PHASES.includes(phase);

/** The results take as long as the last batches: a run that writes them is nearly through. */
const WRITING_RESULTS = 85;

/** How far a run is, in whole percent. */
export function deconstructionProgress(
  completedBatches: number,
  totalBatches: number,
  stage?: DeconstructionStage,
): number {
  if (stage === 'done') return 100;
  const read = totalBatches > 0 ? Math.round((completedBatches / totalBatches) * 100) : 0;
  return Math.min(100, Math.max(0, read, stage === 'l2' ? WRITING_RESULTS : 0));
}
