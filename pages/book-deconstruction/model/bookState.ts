import type { ReferenceBook } from './records';

/** Below it, a book is only taken apart when the author insists. */
export const SPLIT_CONFIDENCE_GATE = 0.6;

const WRITE_DENIED =
  /EPERM|EACCES|operation not permitted|拒绝访问|EROFS|ENOSPC|no space left|read-only file system/i;

export const isWriteDeniedError = (text = ''): boolean => WRITE_DENIED.test(text);

export const failedVolumes = ({ assets }: ReferenceBook) =>
  assets.filter(({ analysisState }) => analysisState === 'failed');

export const isBookAnalysing = (book: ReferenceBook | null): boolean =>
  book?.assets.some(({ analysisState }) => analysisState === 'pending') ?? false;

export const hasWriteDeniedVolume = (book: ReferenceBook): boolean =>
  failedVolumes(book).some(({ analysisError }) => isWriteDeniedError(analysisError));

/** Whether it is not sure where the chapters begin. */
export const isSplitDoubtful = (book: ReferenceBook | null): boolean =>
  book?.agentArbitrationRequired === true || (book?.confidence ?? 1) < SPLIT_CONFIDENCE_GATE;
