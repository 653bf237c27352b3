import type { ProjectScene } from './project';

export interface LibraryBook {
  readonly id: string;
  readonly title: string;
  readonly category: string;
  readonly platform: string;
  readonly readerCount: number;
}

/** Where a prompt shortcut stands. */
export const PROMPT_SHORTCUT_PAGE = { fallback: 0, persistent: 1, editor: 2 } as const;
export type PromptShortcutPage = (typeof PROMPT_SHORTCUT_PAGE)[keyof typeof PROMPT_SHORTCUT_PAGE];

/** A ready prompt, or a category that holds some. */
export interface PromptShortcut {
  readonly id: string;
  readonly title: string;
  readonly prompt: string;
  readonly expertId?: string;
  readonly page: PromptShortcutPage;
  readonly kind: 'category' | 'suggestion';
  readonly parentId?: string;
  readonly icon?: string;
  readonly note?: string;
  readonly targets: 'pc' | 'web' | 'both';
  readonly enabled: boolean;
  readonly sortOrder?: number;
}

/** What an author may want to begin with, in the order in which it is offered. */
export const ZERO_STATE_TASKS = [
  'open_new',
  'continue',
  'teardown',
  'outline',
  'characters',
  'daily',
] as const;
export type ZeroStateTask = (typeof ZERO_STATE_TASKS)[number];

export interface ZeroStateExample {
  readonly text: string;
  readonly prompt: string;
  readonly note: string | null;
  readonly expertAlias: string | null;
}

export interface ZeroStateExamples {
  readonly scene: ProjectScene;
  readonly task: ZeroStateTask;
  readonly examples: readonly ZeroStateExample[];
}

export interface ZeroStateLabels {
  readonly labels: Partial<Readonly<Record<ZeroStateTask, string>>>;
}

/** An editor who looks for scripts of short dramas. */
export interface DramaPitch {
  readonly id: number;
  readonly platform: string;
  readonly editor: string;
  readonly pay: string;
  readonly preferences: string;
  readonly status: string;
  readonly category: string;
  readonly url: string;
}

export interface DramaPitchList {
  readonly items: readonly DramaPitch[];
  readonly allUrl: string;
}
