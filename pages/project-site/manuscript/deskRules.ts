import {
  chapterFiles,
  chapterKey,
  chapterOrder,
  indexEntries,
  readChapterName,
  shortName,
} from '../../../lib/chapterFiles';
import { groupBy } from '../../../shared/groupBy';
import type {
  ChapterIndexEntry,
  ChapterStatus,
  CurrentChapter,
  ProjectArchive,
} from '../../../shared/records/archive';
import type { ProjectFileEntry } from '../../../shared/records/file';

export type Manuscript = NonNullable<ProjectArchive['manuscript']>;

/** A chapter as its file names it. */
export interface DeskChapter {
  readonly path: string;
  readonly name: string;
  /** What finds it in the archive. */
  readonly key: string;
  /** 0 when the file name holds none. */
  readonly number: number;
  readonly title: string;
  /** Where each volume counts anew, the one that the chapter belongs to. */
  readonly volume?: string;
}

/** The chapters of a work, as the archive orders them. */
export function deskChapters(entries: readonly ProjectFileEntry[], folder: string): DeskChapter[] {
  const paths = entries.filter(({ kind }) => kind === 'file').map(({ path }) => path);
  const ordered = chapterOrder(chapterFiles(paths, folder).map(readChapterName));
  const called = groupBy(ordered, ({ entry }) => shortName(entry));
  return indexEntries(ordered).map((entry, index) => {
    const { path = '', name = '', volume } = ordered[index] ?? {};
    const isShared = called.get(shortName(entry))?.length !== 1;
    const { number, title } = entry;
    return { path, name, key: chapterKey(entry), number, title, ...(isShared && { volume }) };
  });
}

export const chapterStatusLabels: Readonly<Record<ChapterStatus, string>> = {
  done: '已定稿',
  writing: '进行中',
};

export const pendingReviewCount = ({ pending = [] }: CurrentChapter): number =>
  pending.reduce((sum, { count = 1 }) => sum + count, 0);

/** What the archive knows of the chapters. */
export interface ChapterNotes {
  readonly rows: ReadonlyMap<string, ChapterIndexEntry>;
  readonly current: CurrentChapter | undefined;
  readonly currentKey: string | undefined;
}

export function chapterNotes({ chapter, chapterIndex = [] }: Manuscript): ChapterNotes {
  return {
    rows: new Map(chapterIndex.map((row) => [chapterKey(row), row])),
    current: chapter,
    currentKey: chapter && chapterKey(chapter),
  };
}

export interface ChapterSummary {
  readonly heading: string;
  readonly status: ChapterStatus | undefined;
  /** Its title, its status, and what waits for a review. */
  readonly note: string;
}

export function summarize(chapter: DeskChapter, notes: ChapterNotes): ChapterSummary {
  const { key, number, name, title, volume } = chapter;
  const row = notes.rows.get(key);
  const current = key === notes.currentKey ? notes.current : undefined;
  const pending = current ? pendingReviewCount(current) : 0;
  const status = row?.status ?? current?.status;
  const parts = [
    volume,
    number ? row?.title || title : row?.title !== title && row?.title,
    status && chapterStatusLabels[status],
    pending > 0 && `${pending} 条待审`,
  ];
  return {
    heading: number ? `第 ${number} 章` : name,
    status,
    note: parts.filter(Boolean).join(' · '),
  };
}

export function deskTitle(chapter: DeskChapter | undefined, notes: ChapterNotes): string {
  if (!chapter) return '正文';
  const { key, number, title } = chapter;
  const known = notes.rows.get(key)?.title || title;
  return number ? [`第 ${number} 章`, known].filter(Boolean).join(' · ') : title;
}
