import type { ProjectFileChange } from './file';

/** One step of the agent as the thread tells it: a thought, a remark, a tool and what it gave. */
export interface ModelTraceItem {
  readonly id: string;
  readonly kind: 'thinking' | 'text' | 'tool-call' | 'tool-result';
  readonly at?: string;
  readonly title?: string;
  readonly text?: string;
  readonly toolName?: string;
  readonly toolCallId?: string;
  readonly status?: 'pending' | 'success' | 'error';
  readonly input?: string;
  readonly output?: string;
  /** The agent program never began with this call. */
  readonly isRefused?: true;
  /** "summary" marks thoughts that are meant for the author's eyes. */
  readonly reasoningSource?: string;
}

export interface AskUserOption {
  readonly id: string;
  readonly label: string;
  readonly description?: string;
  readonly recommended?: boolean;
  /** Markdown that explains the option at length. */
  readonly detail?: string;
}

export interface AskUserQuestion {
  readonly id: string;
  readonly question: string;
  readonly type: 'single' | 'multiple' | 'text';
  readonly options: readonly AskUserOption[];
  readonly allowFreeform: boolean;
}

export type AskUserAnswer =
  | { readonly via: 'dismissed' }
  | { readonly via: 'freeform'; readonly text: string }
  | {
      readonly via: 'option';
      readonly optionId?: string;
      readonly label?: string;
      readonly optionIds?: readonly string[];
      readonly labels?: readonly string[];
    };

export interface QuestionAnswer {
  readonly questionId: string;
  readonly answer: AskUserAnswer;
}

export interface GeneratedImageFile {
  readonly path: string;
  readonly name: string;
  readonly mimeType?: string;
  readonly sizeBytes?: number;
}

interface EventFields {
  readonly accepted: {
    readonly summary: string;
    readonly references?: readonly unknown[];
    readonly skillNames?: readonly string[];
  };
  readonly warning: { readonly message: string; readonly code?: string };
  readonly tool: {
    readonly name: string;
    readonly inputSummary?: string;
    readonly outputSummary?: string;
  };
  readonly 'model-trace': { readonly items: readonly ModelTraceItem[] };
  readonly plan: { readonly steps: readonly string[] };
  readonly error: { readonly message: string; readonly detail?: string };
  readonly read: {
    readonly paths: readonly string[];
    /** SHA-256 of each that was read as a whole, else empty; older records have none. */
    readonly hashes?: readonly string[];
  };
  readonly generate: { readonly summary: string };
  readonly 'generated-image': { readonly files: readonly GeneratedImageFile[] };
  readonly 'file-change': {
    readonly changes: readonly ProjectFileChange[];
    /** Files that changed meanwhile, without anyone knowing whose change it was. */
    readonly unattributedCount?: number;
    /** What became of them; older records have only their number. */
    readonly unattributedChanges?: readonly ProjectFileChange[];
  };
  readonly completed: { readonly summary: string };
  /** Runs of older versions asked one question, without a list. */
  readonly 'ask-user': {
    readonly requestId: string;
    readonly questions?: readonly AskUserQuestion[];
    readonly allowFreeform?: boolean;
    readonly question?: string;
    readonly options?: readonly AskUserOption[];
  };
  readonly 'ask-user-answer': {
    readonly requestId: string;
    readonly answers?: readonly QuestionAnswer[];
    readonly answer?: AskUserAnswer;
  };
  readonly 'ask-user-timeout': { readonly requestId: string };
}

/** Pushed while the agent speaks, never stored. */
interface StreamFields {
  readonly 'assistant-snapshot': { readonly messageId: string; readonly content: string };
  readonly 'assistant-delta': {
    readonly messageId: string;
    readonly sequence?: number;
    readonly delta: string;
  };
  readonly 'thinking-snapshot': {
    readonly itemId: string;
    readonly content: string;
    readonly title?: string;
    readonly reasoningSource?: string;
  };
  readonly 'thinking-delta': {
    readonly itemId: string;
    readonly sequence?: number;
    readonly delta: string;
    readonly title?: string;
    readonly reasoningSource?: string;
  };
}

type EventsOf<Fields> = {
  readonly [Type in keyof Fields]: { readonly type: Type; readonly at: string } & Fields[Type];
};

/** What a run records of itself, one line each in its log. */
export type RunEvent = EventsOf<EventFields>[keyof EventFields];
export type RunStreamEvent = EventsOf<StreamFields>[keyof StreamFields];
export type PushedRunEvent = RunEvent | RunStreamEvent;

/** An event before anybody has noted when it happened. */
export type Untimed<Event> = Event extends unknown ? Omit<Event, 'at'> : never;

export type RunEventOf<Type extends PushedRunEvent['type']> = Extract<
  PushedRunEvent,
  { readonly type: Type }
>;

/** What the agent did, step by step. */
export const traceItemsOf = (events: readonly RunEvent[] = []): ModelTraceItem[] =>
  events.flatMap((event) => (event.type === 'model-trace' ? event.items : []));
