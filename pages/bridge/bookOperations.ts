import { operations, refuses, subscriptions } from './operations';

/** The book library and its deconstructions; all of it lives on the author's machine. */
export const bookOperations = {
  ...operations({
    startBookDeconstruction: refuses('拆书功能需要在桌面应用中使用。'),
    startBookImport: refuses('导入 TXT 需要在桌面应用中使用。'),
    cleanBookSource: refuses('源清洗需要在桌面应用中使用。'),
    inspectBookSource: refuses('源体检需要在桌面应用中使用。'),
    readBookDeconstructionRunEvents: () => [],
    listImportJobs: () => [],
    listBooks: () => [],
    listDeconstructions: () => [],
    listActiveDeconstructions: () => [],
    listDeconstructionArtifacts: () => [],
    getDeconstructionStatus: () => null,
    readBookLedger: () => null,
    syncLedger: () => null,
    auditDeconstruction: () => null,
    cancelDeconstruction: () => false,
    openBookArtifactFolder: () => false,
    deleteBook: () => false,
    removeBookImportFile: () => false,
    deleteDeconstruction: () => false,
    readBookArtifact: () => '',
    bookLibraryRoot: () => '',
  }),
  ...subscriptions('onBookImportProgress'),
};
