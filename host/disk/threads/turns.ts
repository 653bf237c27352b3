interface Reader {
  readonly folder: string;
  isLate: boolean;
}

export interface TurnRules {
  readonly all: number;
  readonly ofOneFolder: number;
  /** Longer than a reading takes. */
  readonly lateMs: number;
}

/**
 * Lets only so many read at once, and of these only some in one folder. A disk may never answer: who is
 * late no longer counts, and nobody else begins in that folder until the answer is there.
 */
export function createTurns({ all, ofOneFolder, lateMs }: TurnRules) {
  const readers = new Set<Reader>();
  const queue: { readonly reader: Reader; readonly begin: () => void }[] = [];

  const mayBegin = ({ folder }: Reader): boolean => {
    const own = [...readers].filter((reader) => reader.folder === folder);
    const counted = [...readers].filter(({ isLate }) => !isLate);
    return counted.length < all && own.length < ofOneFolder && !own.some(({ isLate }) => isLate);
  };
  const callNext = (): void => {
    const next = queue.findIndex(({ reader }) => mayBegin(reader));
    if (next < 0) return;
    for (const { reader, begin } of queue.splice(next, 1)) {
      readers.add(reader);
      begin();
    }
  };

  return async <T>(folder: string, read: () => Promise<T>): Promise<T> => {
    const reader: Reader = { folder, isLate: false };
    if (mayBegin(reader)) readers.add(reader);
    else await new Promise<void>((begin) => queue.push({ reader, begin }));
    const late = setTimeout(() => {
      reader.isLate = true;
      callNext();
    }, lateMs);
    late.unref();
    try {
      return await read();
    } finally {
      clearTimeout(late);
      readers.delete(reader);
      callNext();
    }
  };
}
