import { useMemo } from 'react';
import { create } from 'zustand';
import { useShallow } from 'zustand/react/shallow';
import type { BookImportJob, CleaningSummary } from '../../../shared/records/book';
import type { BookLedger } from '../../../shared/records/bookLedger';
import type { ArtifactFile } from '../model/artifacts';
import type { StopState } from '../model/outcomeTexts';
import type {
  DeconstructionDraft,
  DeconstructionRecord,
  ReferenceBook,
  ReferenceImportRecord,
  WorkbenchWidths,
} from '../model/records';
import { CHOICE, type DraftPlan, planDraft, resetDraftForBook } from '../model/setup';
import {
  readStoredBooks,
  readStoredDraft,
  readStoredImports,
  readStoredRecords,
  readWidths,
  store,
} from '../model/storage';

export type WorkbenchView = 'setup' | 'running' | 'stopped' | 'report' | 'browse';

/** A look at the source of a book, or its cleaning. */
interface SourceAction {
  readonly bookId: string;
  readonly busy?: 'inspect' | 'clean';
  readonly inspection?: CleaningSummary;
  readonly error?: string;
}

type WorkbenchDialog =
  | { readonly kind: 'create-book' }
  | { readonly kind: 'add-txt' | 'chapters' | 'delete-book'; readonly book: ReferenceBook }
  | { readonly kind: 'import'; readonly record: DeconstructionRecord }
  /** Without a text as long as that is read. */
  | { readonly kind: 'run-log'; readonly title: string; readonly text?: string };

export interface Workbench {
  readonly books: readonly ReferenceBook[];
  /** Names the book that is shown. */
  readonly draft: DeconstructionDraft;
  /** Of all books, the newest first. */
  readonly records: readonly DeconstructionRecord[];
  readonly imports: readonly ReferenceImportRecord[];
  readonly widths: WorkbenchWidths;

  readonly view: WorkbenchView;
  readonly selectedRecordId: string | null;
  /** In the reader; it may leave out the version. */
  readonly filePath: string;
  /** Of the book that is shown, as its results are. */
  readonly ledger: BookLedger | null;
  /** Null until they are listed. */
  readonly files: readonly ArtifactFile[] | null;
  readonly importJobs: readonly BookImportJob[];
  readonly sourceAction: SourceAction | null;
  readonly reportRunId: string | null;
  /** How the run of the draft came to its end early. */
  readonly stop: StopState | null;
  readonly error: string;
  readonly isSampleOpen: boolean;
  readonly dialog: WorkbenchDialog | null;
}

const VIEWS = { setup: 'setup', running: 'running', stopped: 'stopped', result: 'report' } as const;

function initialState(): Workbench {
  const books = readStoredBooks();
  const stored = readStoredDraft();
  const [first] = books;
  const isKnown = books.some(({ id }) => id === stored.bookId);
  const draft = first && !isKnown ? resetDraftForBook(first) : stored;
  return {
    books,
    draft,
    records: readStoredRecords(),
    imports: readStoredImports(),
    widths: readWidths(),
    view: VIEWS[draft.step] ?? 'setup',
    selectedRecordId: draft.step === 'result' ? draft.taskId : null,
    filePath: '索引.md',
    ledger: null,
    files: null,
    importJobs: [],
    sourceAction: null,
    reportRunId: draft.taskId,
    stop: null,
    error: '',
    isSampleOpen: false,
    dialog: null,
  };
}

/** What the page of the reference books knows. It stays as the author left it while the window is open. */
export const useWorkbench = create<Workbench>()(initialState);

const STORED = ['books', 'draft', 'records', 'imports', 'widths'] as const;

useWorkbench.subscribe((now, before) => {
  for (const kind of STORED) {
    if (now[kind] !== before[kind]) store(kind, now[kind]);
  }
});

export const shownBook = ({ books, draft }: Workbench): ReferenceBook | null =>
  books.find(({ id }) => id === draft.bookId) ?? null;

export const currentPlan = (state = useWorkbench.getState()): DraftPlan =>
  planDraft(state.draft, shownBook(state), state.ledger);

function pick<T, K extends keyof T>(from: T, keys: readonly K[]): Pick<T, K> {
  return Object.fromEntries(keys.map((key) => [key, from[key]])) as Pick<T, K>;
}

/** Parts of what is known; a component is drawn anew for these alone. */
export const useParts = <K extends keyof Workbench>(...keys: readonly K[]) =>
  useWorkbench(useShallow((state) => pick(state, keys)));

/** The same for the draft, which changes with every letter. */
export const useDraft = <K extends keyof DeconstructionDraft>(...keys: readonly K[]) =>
  useWorkbench(useShallow(({ draft }) => pick(draft, keys)));

export function usePlan(): DraftPlan {
  const choice = useDraft(...CHOICE);
  const ledger = useWorkbench((state) => state.ledger);
  const book = useWorkbench(shownBook);
  return useMemo(() => planDraft(choice, book, ledger), [choice, book, ledger]);
}

export const changeDraft = (change: Partial<DeconstructionDraft>): void =>
  useWorkbench.setState(({ draft }) => ({ draft: { ...draft, ...change } }));

export const openDialog = (dialog: WorkbenchDialog | null): void =>
  useWorkbench.setState({ dialog });
