import type { RunEventPayload } from '../../shared/records/run';
import { cloudId } from './cloudIds';

type Listener = (payload: RunEventPayload) => void;

const listeners = new Set<Listener>();

/** Events of the runs that work on the service. */
export function onCloudRunEvent(listener: Listener): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export function publishCloudRunEvent(payload: RunEventPayload): void {
  for (const listener of listeners) listener(payload);
}

export interface CloudUsage {
  readonly run_id: string;
  readonly charged_points: number | string | null;
}

const charges = new Map<string, number>();

/** Takes over what a project's runs have cost by now: each run's entries together are its price. */
export function recordCloudRunCharges(owner: string, usage: readonly CloudUsage[]): void {
  const sums = new Map<string, number>();
  for (const { run_id, charged_points: points } of usage) {
    if (points === null || !Number.isFinite(Number(points))) continue;
    sums.set(run_id, (sums.get(run_id) ?? 0) + Number(points));
  }
  for (const [id, sum] of sums) charges.set(cloudId(owner, id), sum);
}

/** What cloud runs have cost, as far as it is known. */
export const cloudRunCharges = (runIds: readonly string[]): Readonly<Record<string, number>> =>
  Object.fromEntries(
    runIds.flatMap((id) => {
      const points = charges.get(id);
      return points === undefined ? [] : [[id, points]];
    }),
  );

/** Why a run on the service came to no good end here. */
export class CloudRunError extends Error {
  constructor(
    message: string,
    /** The service took the run: it may go on whatever happens here. */
    readonly accepted: boolean,
    /** Nobody knows whether it did. */
    readonly submissionUnknown: boolean,
  ) {
    super(message);
  }
}
