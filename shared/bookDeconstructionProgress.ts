import type { DeconstructionPhase, DeconstructionStage } from './records/deconstruction';

/** Only runs in one of these count as running anywhere. */
export const ACTIVE_DECONSTRUCTION_PHASES: readonly DeconstructionPhase[] = [
  'pending',
  'splitting',
  'running',
];

export const isActiveDeconstructionPhase = (phase: DeconstructionPhase): boolean =>
  ACTIVE_DECONSTRUCTION_PHASES.includes(phase);

/** The results take as long as the reading's last part: a run that has read everything is not through. */
const ALL_READ = 85;

/** How far a run is, in whole percent. */
export function deconstructionProgress(
  completedBatches: number,
  totalBatches: number,
  stage?: DeconstructionStage,
): number {
  if (stage === 'done') return 100;
  if (stage === 'l2') return ALL_READ;
  const share = totalBatches > 0 ? completedBatches / totalBatches : 0;
  return Math.round(Math.min(1, share) * ALL_READ);
}
