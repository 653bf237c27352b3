import type {
  BookImportJob,
  BookImportProgress,
  BookImportRequest,
  ReferenceBookSummary,
  SourceInspection,
} from '../../shared/records/book';
import type { BookLedger } from '../../shared/records/bookLedger';
import type {
  ActiveDeconstruction,
  ChapterRange,
  DeconstructionArtifact,
  DeconstructionRunInput,
  DeconstructionRunRecord,
  DeconstructionStatus,
  ProcessingProfile,
  StartBookDeconstructionInput,
  TokenEstimate,
} from '../../shared/records/deconstruction';
import type { AuditReport } from '../../shared/records/deconstructionAudit';
import type { RunEvent } from '../../shared/records/runEvent';
import { pageRequest, push, request } from '../contract';

export const bookChannels = {
  bookLibraryRoot: request<() => string>('book-decon:library-root'),
  listBooks: request<() => ReferenceBookSummary[]>('book-decon:list-books'),
  deleteBook: request<(bookName: string) => boolean>('book-decon:delete-book'),
  inspectBookSource: request<(bookName: string) => SourceInspection>('book-decon:inspect-source'),
  cleanBookSource: request<(bookName: string) => ReferenceBookSummary>('book-decon:clean-source'),
  readBookLedger: request<(bookName: string) => BookLedger | null>('book-decon:read-ledger'),
  syncLedger: request<(bookName: string) => BookLedger | null>('book-decon:sync-ledger'),

  /** Answers at once; only the page that asked hears how far the import is. */
  startBookImport:
    pageRequest<(input: BookImportRequest) => { readonly jobId: string }>(
      'book-decon:start-import',
    ),
  listImportJobs: request<() => BookImportJob[]>('book-decon:list-import-jobs'),
  removeBookImportFile: request<(bookName: string, filePath: string) => boolean>(
    'book-decon:remove-import-file',
  ),
  onBookImportProgress: push<BookImportProgress>('book-decon:progress'),
};

/** The agent takes a book of the library apart. */
export const deconstructionChannels = {
  estimateTokens:
    request<
      (
        indexPath: string,
        scope?: ChapterRange,
        processingProfile?: ProcessingProfile,
      ) => TokenEstimate
    >('book-decon:estimate'),
  /** Answers as soon as the agent is at work. */
  startBookDeconstruction:
    request<(input: StartBookDeconstructionInput) => { readonly runId: string }>(
      'book-decon:start-run',
    ),
  /** Only makes the record of a run; no agent begins. */
  startDeconstruction:
    request<(input: DeconstructionRunInput) => DeconstructionStatus>('book-decon:start'),
  cancelDeconstruction: request<(runId: string) => boolean>('book-decon:cancel'),
  getDeconstructionStatus:
    request<(runId: string) => DeconstructionStatus | null>('book-decon:status'),
  readBookDeconstructionRunEvents: request<(runId: string) => RunEvent[]>(
    'book-decon:read-run-events',
  ),
  listDeconstructions: request<(bookName: string) => DeconstructionRunRecord[]>(
    'book-decon:list-deconstructions',
  ),
  listActiveDeconstructions: request<() => ActiveDeconstruction[]>(
    'book-decon:list-active-deconstructions',
  ),
  deleteDeconstruction: request<(bookName: string, runId: string) => boolean>(
    'book-decon:delete-deconstruction',
  ),

  /** Without a version, the newest results are meant. Null when there is nothing to check. */
  auditDeconstruction: request<(bookName: string, versionDir?: string) => AuditReport | null>(
    'book-decon:audit-deconstruction',
  ),
  /** Without a version, those of all runs. */
  listDeconstructionArtifacts: request<
    (bookName: string, versionDir?: string) => DeconstructionArtifact[]
  >('book-decon:list-artifacts'),
  /** Paths are relative to the folder of the book. */
  readBookArtifact: request<(bookName: string, relPath: string) => string>(
    'book-decon:read-artifact',
  ),
  openBookArtifactFolder: request<(bookName: string, relPath?: string) => boolean>(
    'book-decon:open-artifact-folder',
  ),
};
