import { randomUUID } from 'node:crypto';
import { mkdir, readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { inTurn } from '../../shared/inTurn';
import { isFilledText, isRecord, listOf, parseJson } from '../../shared/jsonValues';
import { replaceFile } from '../disk/replaceFile';

const MAX_QUEUE_EVENTS = 5000;
const MAX_QUEUE_BYTES = 8 * 1024 * 1024;
const MAX_BATCH_SIZE = 50;
const MAX_REQUEST_BYTES = 256 * 1024;

const GATHERING_MS = 1000;

const FILE = 'queue.json';

interface IdentifiedEvent {
  readonly eventId: string;
  readonly [field: string]: unknown;
}

interface QueuedEvent {
  readonly eventId: string;
  /** As it stands in the file and in a batch: it is written far more often than it is made. */
  readonly json: string;
  readonly bytes: number;
}

const toQueued = (event: IdentifiedEvent): QueuedEvent => {
  const json = JSON.stringify(event);
  return { eventId: event.eventId, json, bytes: Buffer.byteLength(json) + 1 };
};

const sizeOf = (events: readonly QueuedEvent[]): number =>
  events.reduce((total, { bytes }) => total + bytes, 1);

/** The newest events, as far as there is room for them. */
function withinLimits(events: readonly QueuedEvent[]): readonly QueuedEvent[] {
  const newest = events.slice(-MAX_QUEUE_EVENTS);
  return sizeOf(newest) > MAX_QUEUE_BYTES ? newest.slice(Math.floor(newest.length / 2)) : newest;
}

const ENVELOPE_BYTES = Buffer.byteLength('{"events":[]}');

export interface Batch {
  readonly eventIds: readonly string[];
  readonly body: string;
}

/** The oldest events that fit into one request; none when the oldest is too large alone. */
function oldestBatch(events: readonly QueuedEvent[]): Batch {
  let size = ENVELOPE_BYTES;
  const taken: QueuedEvent[] = [];
  for (const event of events.slice(0, MAX_BATCH_SIZE)) {
    size += event.bytes;
    if (size > MAX_REQUEST_BYTES) break;
    taken.push(event);
  }
  return {
    eventIds: taken.map(({ eventId }) => eventId),
    body: `{"events":[${taken.map(({ json }) => json).join()}]}`,
  };
}

/** Those that a crash left. A write that goes wrong otherwise takes its own away. */
async function sweepTemporaryFiles(folder: string): Promise<void> {
  const names = await readdir(folder).catch(() => []);
  const left = names.filter((name) => name.startsWith(`${FILE}.`) && name.endsWith('.tmp'));
  await Promise.all(left.map((name) => rm(join(folder, name), { force: true }).catch(() => {})));
}

/** Events that wait to be sent, in a file that outlives a crash. */
export async function openEventQueue(folder: string) {
  await sweepTemporaryFiles(folder);
  const path = join(folder, FILE);
  const stored = listOf(parseJson(await readFile(path, 'utf8').catch(() => '')));
  let events: readonly QueuedEvent[] = stored
    .filter((event) => isRecord(event) && isFilledText(event.eventId))
    .map((event) => toQueued(event as IdentifiedEvent));

  const write = async () => {
    await mkdir(folder, { recursive: true });
    const text = `[${events.map(({ json }) => json).join()}]`;
    const temporary = `${path}.${process.pid}.${randomUUID()}.tmp`;
    await replaceFile(path, text, { temporary });
  };
  const ending = new AbortController();
  let isWaiting = false;
  /** Each write is one of the whole list: whatever changes within a moment shares it. */
  const save = (): void => {
    if (isWaiting) return;
    isWaiting = true;
    const next = inTurn(path, async () => {
      await pause(GATHERING_MS, undefined, ending).catch(() => {});
      isWaiting = false;
      await write();
    });
    // The next change writes everything again.
    next.catch(() => {});
  };

  return {
    count: () => events.length,
    add(event: IdentifiedEvent): void {
      if (events.some(({ eventId }) => eventId === event.eventId)) return;
      events = withinLimits([...events, toQueued(event)]);
      save();
    },
    oldestBatch: () => oldestBatch(events),
    remove(eventIds: readonly string[]): void {
      const gone = new Set(eventIds);
      events = events.filter(({ eventId }) => !gone.has(eventId));
      save();
    },
    dropOldest(): void {
      events = events.slice(1);
      save();
    },
    /** From now on nothing is waited for: the host is about to end. */
    hurry: () => ending.abort(),
  };
}
