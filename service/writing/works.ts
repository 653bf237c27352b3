import { randomUUID } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { DailyEntry } from '../../lib/facts/dayTable';
import { type JsonRecord, rawTextOf } from '../../shared/jsonValues';
import type { Milestone } from '../../shared/milestones';
import type { GoalSummary } from '../../shared/records/goal';
import type { ProjectScene } from '../../shared/records/project';
import type { RunSummary } from '../../shared/records/run';
import { newestFirst } from '../../shared/sorting';
import type { AskedQuestion } from './questions';

/** A text as it stands, and whatever else there is in base64. */
export type CloudFile = string | { readonly base64: string };

export const bytesOf = (file: CloudFile): Buffer =>
  typeof file === 'string' ? Buffer.from(file) : Buffer.from(file.base64, 'base64');

export interface CloudConversation {
  readonly id: string;
  name: string;
  readonly createdAt: string;
  updatedAt: string;
  /** It has one at a time. */
  goal?: GoalSummary;
}

export interface RunEntry {
  readonly run_id: string;
  readonly sequence: number;
  readonly type: 'progress' | 'message';
  readonly payload: JsonRecord;
}

/** A run as the workbench sees it. */
export interface CloudRun {
  readonly id: string;
  /** Of its submission: the same one again means the same run. */
  readonly key: string;
  readonly prompt: string;
  status: 'running' | 'succeeded' | 'failed' | 'cancelled';
  readonly created_at: string;
  completed_at: string | null;
  final_answer: string | null;
  failure_message: string | null;
  readonly expert_name: string | null;
}

/** One that was over as soon as it was asked for. */
export function finishedRun(key: string, prompt: string, answer: string): CloudRun {
  const now = new Date().toISOString();
  return {
    id: randomUUID(),
    key,
    prompt,
    status: 'succeeded',
    created_at: now,
    completed_at: now,
    final_answer: answer,
    failure_message: null,
    expert_name: '写作专家',
  };
}

export interface StoredRun {
  readonly conversationId: string;
  readonly run: CloudRun;
  readonly events: RunEntry[];
  points: number;
  readonly model?: string;
  asked?: readonly AskedQuestion[];
  /** What it did to the work; absent while nobody knows. */
  summary?: Pick<RunSummary, 'durationMs' | 'changedFiles' | 'wordsDelta'>;
  /** How many steps it had done when an ended service left it to this one. */
  resumedAfter?: number;
}

/** What a run has said in the end, or as far as it came. */
export const replyOf = ({ run, events }: StoredRun): string =>
  run.final_answer ||
  events
    .flatMap(({ type, payload }) => (type === 'message' ? rawTextOf(payload.text) : []))
    .join('\n\n');

export interface CloudRevision {
  readonly id: string;
  readonly files: Readonly<Record<string, CloudFile>>;
  /** When each was last written; the others are as old as the work. */
  readonly changedAt?: Readonly<Record<string, string>>;
  /** What stood in each before it was written over, the last first. */
  readonly replaced?: Readonly<Record<string, readonly CloudFile[]>>;
}

/** What the documents of a work tell about it. */
export interface PublishedRecords {
  /** Changes with everything that they are made of. */
  readonly stamp: string;
  readonly files: Readonly<Record<string, string>>;
  readonly days: readonly DailyEntry[];
  readonly milestones: readonly Milestone[];
}

/** A work that lives here, and not on the author's machine. */
export interface CloudWork {
  readonly id: string;
  readonly owner: string;
  /** The request that made it: the same one again means the same work. */
  readonly key?: string;
  name: string;
  readonly scene: ProjectScene;
  readonly createdAt: string;
  revision: CloudRevision;
  published?: PublishedRecords;
  readonly conversations: CloudConversation[];
  readonly runs: StoredRun[];
}

function readWork(path: string): CloudWork[] {
  const text = readFileSync(path, 'utf8');
  try {
    return [JSON.parse(text)];
  } catch {
    renameSync(path, `${path}.damaged`);
    return [];
  }
}

/** The works of all accounts, each in a file of its own: a long one is written after every step of a run. */
export function openWorks(folder: string) {
  const place = join(folder, 'writing');
  mkdirSync(place, { recursive: true });
  const pathOf = ({ id }: CloudWork) => join(place, `${id}.json`);
  let works = readdirSync(place)
    .filter((name) => name.endsWith('.json'))
    .flatMap((name) => readWork(join(place, name)))
    .sort((a, b) => newestFirst(a.createdAt, b.createdAt));
  const save = (work: CloudWork) => {
    // A run may end after its work was deleted.
    if (!works.includes(work)) return;
    writeFileSync(`${pathOf(work)}.tmp`, JSON.stringify(work), { mode: 0o600 });
    renameSync(`${pathOf(work)}.tmp`, pathOf(work));
  };
  return {
    all: (): readonly CloudWork[] => works,
    worksOf: (owner: string) => works.filter((work) => work.owner === owner),
    save,
    add(work: CloudWork) {
      works = [work, ...works];
      save(work);
    },
    remove(work: CloudWork) {
      works = works.filter((other) => other !== work);
      rmSync(pathOf(work), { force: true });
    },
  };
}

export type Works = ReturnType<typeof openWorks>;
