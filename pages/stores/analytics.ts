import { bridge } from '../bridge/bridge';

/** Tells the maker what is used, as far as the author allows it. Nobody waits for it or misses it. */
export function track(
  eventName: string,
  properties: Readonly<Record<string, unknown>> = {},
  runId?: string,
): void {
  bridge.analyticsTrack({ eventName, properties, ...(runId && { runId }) }).catch(() => {});
}
