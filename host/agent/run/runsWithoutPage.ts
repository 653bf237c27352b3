import type { ScheduledRun } from '../../../shared/records/messageQueue';

/** The runs at work that no page has started, by run id. */
export const runsWithoutPage = new Map<string, ScheduledRun>();
