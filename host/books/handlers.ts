import { dirname } from 'node:path';
import type { bookChannels, deconstructionChannels } from '../../bridge/channels/books';
import type { Served } from '../../bridge/contract';
import type { Page } from '../channels';
import { ensureBookDeconProject } from '../projects/newProject';
import { readRunEvents } from '../projects/runRecords';
import { listDeconstructionArtifacts, openBookArtifactFolder, readBookArtifact } from './artifacts';
import { auditDeconstruction } from './audit/auditDeconstruction';
import { estimateTokens } from './batchPlan';
import { listBooks } from './bookList';
import { cancelDeconstruction } from './cancelRun';
import { cleanBookSource, inspectBookSource } from './cleanSource';
import { deleteBook, deleteDeconstruction } from './deletion';
import { startBookImport } from './importBook';
import { listImportJobs, removeBookImportFile } from './importJobs';
import { readBookLedger, syncLedger } from './ledger';
import { bookLibraryRoot, isFolderName } from './library';
import { listActiveDeconstructions, listDeconstructions } from './runList';
import { getDeconstructionStatus } from './runStatus';
import { startBookDeconstruction, startDeconstruction } from './startRun';

export const bookHandlers: Served<typeof bookChannels, Page> = {
  bookLibraryRoot,
  listBooks,
  deleteBook,
  inspectBookSource,
  cleanBookSource,
  readBookLedger,
  syncLedger,
  startBookImport,
  listImportJobs,
  removeBookImportFile,
};

/** The runs lie in the library's own container, whatever work is open. */
async function readBookDeconstructionRunEvents(runId: string) {
  if (!isFolderName(runId)) return [];
  return readRunEvents((await ensureBookDeconProject()).id, runId);
}

export const deconstructionHandlers: Served<typeof deconstructionChannels, Page> = {
  estimateTokens: (indexPath, scope, profile) => estimateTokens(dirname(indexPath), scope, profile),
  startBookDeconstruction,
  startDeconstruction,
  cancelDeconstruction,
  getDeconstructionStatus,
  readBookDeconstructionRunEvents,
  listDeconstructions,
  listActiveDeconstructions,
  deleteDeconstruction,
  auditDeconstruction,
  listDeconstructionArtifacts,
  readBookArtifact,
  openBookArtifactFolder,
};
