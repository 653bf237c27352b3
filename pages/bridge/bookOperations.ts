import { operations, subscriptions } from './operations';

/** The book library and its deconstructions; all of it lives on the author's machine. */
export const bookOperations = {
  ...operations([
    'startBookDeconstruction',
    'startBookImport',
    'cleanBookSource',
    'inspectBookSource',
    'readBookDeconstructionRunEvents',
    'listImportJobs',
    'listBooks',
    'listDeconstructions',
    'listActiveDeconstructions',
    'listDeconstructionArtifacts',
    'getDeconstructionStatus',
    'readBookLedger',
    'syncLedger',
    'auditDeconstruction',
    'cancelDeconstruction',
    'openBookArtifactFolder',
    'deleteBook',
    'removeBookImportFile',
    'deleteDeconstruction',
    'readBookArtifact',
    'bookLibraryRoot',
  ]),
  ...subscriptions('onBookImportProgress'),
};
