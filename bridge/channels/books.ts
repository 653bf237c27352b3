import type { ActiveDeconstruction } from '../../shared/records/deconstruction';
import { pageRequest, push, request } from '../contract';

export const bookRunChannels = {
  startBookDeconstruction:
    request<(input: unknown) => { readonly runId: string }>('book-decon:start-run'),
};

export const bookChannels = {
  bookLibraryRoot: request<() => string>('book-decon:library-root'),
  listBooks: request<() => unknown[]>('book-decon:list-books'),
  deleteBook: request<(bookName: string) => unknown>('book-decon:delete-book'),
  inspectBookSource: request<(bookName: string) => unknown>('book-decon:inspect-source'),
  cleanBookSource: request<(bookName: string) => unknown>('book-decon:clean-source'),
  startBookImport: pageRequest<(input: unknown) => unknown>('book-decon:start-import'),
  listImportJobs: request<() => unknown[]>('book-decon:list-import-jobs'),
  removeBookImportFile: request<(bookName: string, filePath: string) => unknown>(
    'book-decon:remove-import-file',
  ),
  estimateTokens:
    request<(indexPath: string, scope: unknown, processingProfile: unknown) => unknown>(
      'book-decon:estimate',
    ),
  startDeconstruction: request<(input: unknown) => unknown>('book-decon:start'),
  cancelDeconstruction: request<(runId: string) => unknown>('book-decon:cancel'),
  getDeconstructionStatus: request<(runId: string) => unknown>('book-decon:status'),
  listDeconstructions: request<(bookName: string) => unknown[]>('book-decon:list-deconstructions'),
  listActiveDeconstructions: request<() => ActiveDeconstruction[]>(
    'book-decon:list-active-deconstructions',
  ),
  deleteDeconstruction: request<(bookName: string, runId: string) => unknown>(
    'book-decon:delete-deconstruction',
  ),
  auditDeconstruction: request<(bookName: string, versionDir: string) => unknown>(
    'book-decon:audit-deconstruction',
  ),
  listDeconstructionArtifacts: request<(bookName: string, versionDir: string) => unknown[]>(
    'book-decon:list-artifacts',
  ),
  readBookArtifact: request<(bookName: string, relPath: string) => unknown>(
    'book-decon:read-artifact',
  ),
  openBookArtifactFolder: request<(bookName: string, relPath: string) => unknown>(
    'book-decon:open-artifact-folder',
  ),
  readBookLedger: request<(bookName: string) => unknown>('book-decon:read-ledger'),
  syncLedger: request<(bookName: string) => unknown>('book-decon:sync-ledger'),
  readBookDeconstructionRunEvents: request<(runId: string) => unknown[]>(
    'book-decon:read-run-events',
  ),
  onBookImportProgress: push<unknown>('book-decon:progress'),
};
