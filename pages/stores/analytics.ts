import { bridge } from '../bridge/bridge';
import { useAnalyticsFeed } from './analyticsFeed';

/** Tells the maker what is used, as far as the author allows it. Nobody waits for it or misses it. */
export function track(
  eventName: string,
  properties: Readonly<Record<string, unknown>> = {},
  runId?: string,
): void {
  const event = {
    eventId: crypto.randomUUID(),
    eventName,
    occurredAt: new Date().toISOString(),
    properties,
    ...(runId && { runId }),
  };
  if (import.meta.env.DEV) useAnalyticsFeed.getState().add(event);
  bridge.analyticsTrack(event).catch(() => {});
}

/** What kind of file it is. Whatever else stands behind the last dot is a word of the author's. */
export const reportedExtension = (path: string): string =>
  /\.([a-z0-9]{1,8})$/i.exec(path)?.[1]?.toLowerCase() ?? '';
