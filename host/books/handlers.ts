import type { bookChannels } from '../../bridge/channels/books';
import type { Served } from '../../bridge/contract';
import type { Page } from '../channels';
import { listBooks } from './bookList';
import { cleanBookSource, inspectBookSource } from './cleanSource';
import { deleteBook } from './deletion';
import { startBookImport } from './importBook';
import { listImportJobs, removeBookImportFile } from './importJobs';
import { readBookLedger, syncLedger } from './ledger';
import { bookLibraryRoot } from './library';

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
