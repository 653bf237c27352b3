import { NUMERAL } from './numerals';
import { baseName, pathParts } from './paths';
import { plainName, simplified } from './simplified';
import { spelledAlike } from './sorting';

/**
 * What counts as a written word, as the platforms of web novels count: every character but blanks,
 * punctuation and marks included.
 */
export function countWords(text: string): number {
  let count = 0;
  for (let i = 0; i < text.length; i++) {
    const unit = text.charCodeAt(i);
    if (isBlank(unit)) continue;
    count++;
    // A character beyond the first plane takes two units.
    const next = text.charCodeAt(i + 1);
    if (unit >= 0xd800 && unit < 0xdc00 && next >= 0xdc00 && next < 0xe000) i++;
  }
  return count;
}

const isBlank = (unit: number): boolean =>
  unit <= 0x20
    ? unit === 0x20 || (unit >= 0x09 && unit <= 0x0d)
    : unit >= 0xa0 && (unit < 0x3001 || unit === 0xfeff) && OTHER_BLANKS.has(unit);

const OTHER_BLANKS: ReadonlySet<number> = new Set([
  0xa0,
  0x1680,
  0x2028,
  0x2029,
  0x202f,
  0x205f,
  0x3000,
  0xfeff,
  ...Array.from({ length: 11 }, (_, i) => 0x2000 + i),
]);

export type ProjectFileKind = 'state' | 'manuscript' | 'settings' | 'other';

const STATE_FOLDER = '.inkloom';
/** Where the agent drafts skills: they lie in the work's folder, and are no part of the work. */
export const SKILL_DRAFTS_FOLDER = 'skill-drafts';
/** Where results of reference books are copied to: they tell of other works than this one. */
export const REFERENCE_FOLDER = '拆书参考';
const BESIDE_THE_WORK = [SKILL_DRAFTS_FOLDER, REFERENCE_FOLDER];
/** Folders in which authors keep what their work no longer says. */
const OLD_DRAFTS = ['旧稿', '旧版', '废稿', '备份'];
const MARKED_OLD = new RegExp(`[(（](?:${OLD_DRAFTS.join('|')})[)）]`);
const KNOWN_FOLDERS: ReadonlyMap<string, ProjectFileKind> = new Map([
  ...['正文', '章节', '稿件'].map((folder) => [folder, 'manuscript'] as const),
  // An outline of a chapter bears its number too.
  ...['立项', '文风dna', '设计库', '人物库', '剧情库', '章纲', '细纲', '大纲', '卷纲'].map(
    (folder) => [folder, 'settings'] as const,
  ),
]);
const CHAPTER_NAME = new RegExp(`第\\s*${NUMERAL}\\s*[章回节]`);
/** 卷一雪夜, 雾渡卷一, 第一部 and 番外, but not 席卷八荒. */
const VOLUME_NAME = new RegExp(
  `(?<!\\p{L})卷\\s*${NUMERAL}|卷\\s*${NUMERAL}(?!\\p{L})|第\\s*${NUMERAL}\\s*(?:[册篇]|部(?!分))|^番外`,
  'u',
);
/** Outlines and reviews of a chapter bear its number too. */
const ABOUT_A_CHAPTER = /(?:[章细大]纲|(?:审稿|修改)意见|审稿报告)\.[^.]+$/;
/** Beside a document that is open, Word keeps a file that only says who has opened it. */
const OPENED_MARK = /^~\$/;
/** What cloud folders keep of a document that was written in two places: an older text, and no chapter. */
const CONFLICT_COPY =
  /冲突(?:副本|文件|复本|档案).*[0-9]|[(（][^()（）]*冲突(?:副本|复本)[)）]|[Cc]onflicted copy|\.sync-conflict-|-(?:DESKTOP|LAPTOP)-[0-9A-Z]+\.[^.]+$/;
const SETTINGS_NAME =
  /大纲|细纲|章纲|卷纲|设定|世界观|人物|角色|文风|文体|情绪曲线|黄金开篇|写作规则|立项/;
/** 07 小人物 is a chapter, and 01 人物设定 is none. */
const NUMBERED_CHAPTER = /^[0-9０-９]+(?!.*(?:设定|纲)\.[^.]+$)/;
/** Who keeps all chapters at the top of the work numbers them for hundreds: 001 夜雨, and not 1 采访 or 2024 计划. */
const CHAPTER_AT_TOP = new RegExp(
  `^[01]?[0-9]{3}(?![0-9年])(?![\\s._-]*(?:${SETTINGS_NAME.source})\\.[^.]+$)`,
);

/** The folders of a document and its name, as the program calls them. */
function readPath(path: string) {
  const parts = pathParts(simplified(path));
  return { folders: parts.slice(0, -1).map(plainName), name: parts.at(-1) ?? '' };
}

const isOld = ({ folders, name }: ReturnType<typeof readPath>): boolean =>
  [MARKED_OLD, OPENED_MARK, CONFLICT_COPY].some((mark) => mark.test(name)) ||
  folders.some((folder) => OLD_DRAFTS.includes(folder));

/** Whether a document lies among old drafts, or is marked as one: 第60章（旧稿）, or a copy of a cloud folder. */
export const isOldDraft = (path: string): boolean => isOld(readPath(path));

/** Many authors keep their volumes at the top of the work: such a folder is read like 正文. */
export const isVolumeFolder = (folder: string): boolean =>
  VOLUME_NAME.test(spelledAlike(folder)) && !/(?:设定|纲)$/.test(simplified(folder));

/** What a document of the project is to the counts: first by its nearest known folder, then by its name. */
export function classifyProjectFile(path: string): ProjectFileKind {
  const read = readPath(path);
  const { folders, name } = read;
  if (folders[0] === STATE_FOLDER) return 'state';
  if (BESIDE_THE_WORK.includes(folders[0] ?? '') || isOld(read)) return 'other';
  const kind = KNOWN_FOLDERS.get(folders.findLast((folder) => KNOWN_FOLDERS.has(folder)) ?? '');
  const isAbout = ABOUT_A_CHAPTER.test(name);
  if (kind && !(isAbout && kind === 'manuscript')) return kind;
  const [top = '', ...below] = folders;
  const isInVolume = isVolumeFolder(top) && !below.some((folder) => SETTINGS_NAME.test(folder));
  const isNumbered = isInVolume || (!top && CHAPTER_AT_TOP.test(name));
  const isChapter = CHAPTER_NAME.test(name) || (isNumbered && NUMBERED_CHAPTER.test(name));
  if (isChapter && !isAbout) return 'manuscript';
  if (SETTINGS_NAME.test(name)) return 'settings';
  // Beside its chapters lies their 楔子.
  return isInVolume && !isAbout ? 'manuscript' : 'other';
}

/** By its name alone: 第1章, but not 001, which an episode may have as well. */
export const isNamedChapter = (path: string): boolean =>
  classifyProjectFile(`草稿/${baseName(path)}`) === 'manuscript';

export const countsAsManuscriptWords = (kind: ProjectFileKind): boolean =>
  kind === 'manuscript' || kind === 'state';
export const countsAsDocumentWords = (kind: ProjectFileKind): boolean => kind !== 'state';

interface TextChange {
  readonly path: string;
  readonly previousContent?: string;
  readonly nextContent?: string;
}

/** How many manuscript words a run added, or took away. */
export function manuscriptWordsDelta(changes: readonly TextChange[]): number {
  return changes
    .filter(({ path }) => countsAsManuscriptWords(classifyProjectFile(path)))
    .reduce(
      (sum, { previousContent = '', nextContent = '' }) =>
        sum + countWords(nextContent) - countWords(previousContent),
      0,
    );
}

const MAX_COUNTED_FILES = 5000;
const MAX_COUNTED_CHARACTERS = 5_000_000;

export interface WordCount {
  /** Every file offered. */
  readonly files: number;
  /** The files that were counted. */
  readonly counted: number;
  readonly words: number;
  /** Whether a limit ended the count early. */
  readonly truncated: boolean;
}

/** A running count that ends at its limits: `addWords` says whether there is room for more. */
export function createWordCounter({
  maxFiles = MAX_COUNTED_FILES,
  maxCharacters = MAX_COUNTED_CHARACTERS,
} = {}) {
  let count: WordCount = { files: 0, counted: 0, words: 0, truncated: false };
  return {
    addWords(words: number): boolean {
      const isFull = count.counted >= maxFiles || count.words >= maxCharacters;
      const total = isFull ? count.words : count.words + words;
      count = {
        files: count.files + 1,
        counted: isFull ? count.counted : count.counted + 1,
        words: total,
        truncated: count.truncated || isFull || total >= maxCharacters,
      };
      return !isFull && total < maxCharacters;
    },
    result: (): WordCount => count,
  };
}
