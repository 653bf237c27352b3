import { randomUUID } from 'node:crypto';
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { DailyEntry } from '../../lib/facts/dayTable';
import type { JsonRecord } from '../../shared/jsonValues';
import type { Milestone } from '../../shared/milestones';
import type { GoalSummary } from '../../shared/records/goal';
import type { ProjectScene } from '../../shared/records/project';
import type { RunSummary } from '../../shared/records/run';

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
  /** What it did to the work; absent while nobody knows. */
  summary?: Pick<RunSummary, 'durationMs' | 'changedFiles' | 'wordsDelta'>;
  /** How many steps it had done when an ended service left it to this one. */
  resumedAfter?: number;
}

export interface CloudRevision {
  readonly id: string;
  readonly files: Readonly<Record<string, CloudFile>>;
  /** When each was last written; the others are as old as the work. */
  readonly changedAt?: Readonly<Record<string, string>>;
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

interface Shelf {
  works: CloudWork[];
  /** Who has taken their works to a machine. */
  readonly synced: string[];
}

function readShelf(path: string): Shelf {
  try {
    return JSON.parse(readFileSync(path, 'utf8'));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') renameSync(path, `${path}.damaged`);
    return { works: [], synced: [] };
  }
}

/** The works of all accounts, apart from what changes with every request. */
export function openWorks(folder: string) {
  const path = join(folder, 'works.json');
  const shelf = readShelf(path);
  return {
    shelf,
    worksOf: (owner: string) => shelf.works.filter((work) => work.owner === owner),
    save() {
      mkdirSync(folder, { recursive: true });
      writeFileSync(`${path}.tmp`, JSON.stringify(shelf), { mode: 0o600 });
      renameSync(`${path}.tmp`, path);
    },
  };
}

export type Works = ReturnType<typeof openWorks>;
