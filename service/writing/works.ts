import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { JsonRecord } from '../../shared/jsonValues';
import type { ProjectScene } from '../../shared/records/project';

export interface CloudConversation {
  readonly id: string;
  name: string;
  readonly createdAt: string;
  updatedAt: string;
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

export interface StoredRun {
  readonly conversationId: string;
  readonly run: CloudRun;
  readonly events: RunEntry[];
  points: number;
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
  revision: { readonly id: string; readonly files: Readonly<Record<string, string>> };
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
