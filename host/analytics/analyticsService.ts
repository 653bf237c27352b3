import { randomUUID } from 'node:crypto';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { analyticsChannels } from '../../bridge/channels/shell';
import type { Served } from '../../bridge/contract';
import { oneAnswer } from '../../shared/oneAnswer';
import type {
  AnalyticsEventInput,
  AnalyticsFlushResult,
  AnalyticsReceipt,
  AnalyticsTrackResult,
} from '../../shared/records/analytics';
import { callFrontendAccount } from '../auth/frontendAccountHost';
import type { Page } from '../channels';
import { desktop } from '../desktop/port';
import { cleanProperties } from './cleanProperties';
import { openEventQueue } from './eventQueue';

const MAX_NAME = 100;
const FLUSH_INTERVAL_MS = 5000;
const RETRY_BASE_MS = 5000;
const RETRY_MAX_MS = 300_000;
const MAX_ATTEMPTS = 8;

const ENVIRONMENTS = ['development', 'staging', 'production'];

interface Surroundings {
  readonly folder: string;
  readonly appVersion: string;
  readonly isPackaged: boolean;
  readonly environment?: string;
  readonly submit: (batch: string) => Promise<AnalyticsReceipt>;
}

/** A random name for this installation, which says nothing about whose it is. */
async function readDeviceId(folder: string): Promise<string> {
  const path = join(folder, 'device-id.txt');
  const known = (await readFile(path, 'utf8').catch(() => '')).trim();
  if (known) return known;
  const id = randomUUID();
  await mkdir(folder, { recursive: true });
  await writeFile(path, id, { mode: 0o600 });
  return id;
}

/** Queues what the pages tell about their use, and sends it in batches once that is allowed. */
export function createAnalytics(surroundings: Surroundings) {
  const { folder, appVersion, isPackaged, submit } = surroundings;
  const given = surroundings.environment ?? '';
  const environment = ENVIRONMENTS.includes(given)
    ? given
    : isPackaged
      ? 'production'
      : 'development';
  const launchId = randomUUID();
  let opened: Promise<[string, Awaited<ReturnType<typeof openEventQueue>>]> | undefined;
  const open = () => {
    opened ??= Promise.all([readDeviceId(folder), openEventQueue(folder)]);
    return opened;
  };

  let sendInDev = false;
  let failures = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;

  /** One timer for all: an event that comes while a retry waits does not hurry it. */
  const schedule = (delay = FLUSH_INTERVAL_MS) => {
    timer ??= setTimeout(() => {
      timer = undefined;
      void flush().catch(() => {});
    }, delay);
    timer.unref?.();
  };

  const send = async (): Promise<AnalyticsFlushResult> => {
    const [, queue] = await open();
    const nothing = { attempted: 0, accepted: 0, duplicated: 0 };
    if (queue.count() === 0 || !(isPackaged || sendInDev)) {
      return { ...nothing, remaining: queue.count() };
    }
    const { eventIds, body } = queue.oldestBatch();
    const attempted = eventIds.length;
    if (attempted === 0) {
      queue.dropOldest();
      schedule();
      return { ...nothing, attempted: 1, remaining: queue.count() };
    }
    try {
      const { accepted = attempted, duplicated = 0 } = await submit(body);
      queue.remove(eventIds);
      failures = 0;
      if (queue.count() > 0) schedule();
      return { attempted, accepted, duplicated, remaining: queue.count() };
    } catch {
      failures = Math.min(failures + 1, MAX_ATTEMPTS);
      schedule(Math.min(RETRY_BASE_MS * 2 ** (failures - 1), RETRY_MAX_MS));
      return { ...nothing, attempted, remaining: queue.count() };
    }
  };

  const flush = (): Promise<AnalyticsFlushResult> => oneAnswer(send, send);

  return {
    async track(input: AnalyticsEventInput): Promise<AnalyticsTrackResult> {
      const eventId = input.eventId ?? randomUUID();
      const eventName = String(input.eventName ?? '').trim();
      if (!eventName || eventName.length > MAX_NAME) return { queued: false, eventId };
      const [anonymousDeviceId, queue] = await open();
      queue.add({
        eventId,
        eventName,
        occurredAt: input.occurredAt ?? new Date().toISOString(),
        anonymousDeviceId,
        sessionId: input.sessionId ?? launchId,
        ...(input.runId && { runId: input.runId }),
        appVersion: input.appVersion ?? appVersion,
        platform: input.platform ?? `${process.platform}-${process.arch}`,
        environment: input.environment ?? environment,
        properties: cleanProperties(input.properties ?? {}),
      });
      schedule();
      return { queued: true, eventId };
    },
    flush,
    setSendInDev(enabled: boolean): boolean {
      if (isPackaged) return false;
      sendInDev = enabled === true;
      if (sendInDev) schedule();
      return sendInDev;
    },
    async initialize(): Promise<void> {
      await open();
      schedule();
    },
    /** The last try of this launch. What it does not send waits for the next. */
    async shutdown(): Promise<void> {
      clearTimeout(timer);
      timer = undefined;
      const [, queue] = await open();
      queue.hurry();
      await flush();
    },
  };
}

let service: ReturnType<typeof createAnalytics> | undefined;

const analytics = () => {
  service ??= createAnalytics({
    folder: join(desktop.app.getPath('userData'), 'analytics'),
    appVersion: desktop.app.getVersion(),
    isPackaged: desktop.app.isPackaged,
    environment: process.env.INKLOOM_ANALYTICS_ENV,
    submit: (batch) => callFrontendAccount('submitAnalytics', batch),
  });
  return service;
};

export const initializeAnalytics = (): Promise<void> => analytics().initialize();
export const shutdownAnalytics = (): Promise<void> => analytics().shutdown();

export const analyticsHandlers: Served<typeof analyticsChannels, Page> = {
  analyticsTrack: (input) => analytics().track(input),
  analyticsFlush: () => analytics().flush(),
  setAnalyticsSendInDev: (enabled) => analytics().setSendInDev(enabled),
};
