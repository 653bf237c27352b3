import { numberOf } from './numerals';
import { normalizeRelativePath } from './paths';
import { simplified } from './simplified';
import { isOldDraft, REFERENCE_FOLDER } from './wordCounts';

/** What a text file of a short drama is for. The order decides every tie. */
export const DRAMA_ROLE_ORDER = [
  'delivery',
  'review',
  'shots',
  'script',
  'beats',
  'characters',
  'scenes',
  'story',
  'benchmark',
  'market',
  'source',
] as const;

export type DramaRole = (typeof DRAMA_ROLE_ORDER)[number];

const ROLE_PATTERNS: Readonly<Record<DramaRole, RegExp>> = {
  delivery: /交付|发行|delivery/i,
  review: /审稿|审核|review/i,
  shots: /镜头|分镜|shot|storyboard/i,
  script: /剧本|台本|script/i,
  beats: /分集|卡点|节拍|集纲|粗纲|脉络|episode[_\s-]*plan/i,
  characters: /人物|角色|character/i,
  scenes: /场景|视觉|scene|visual/i,
  story: /故事核|故事|story|premise/i,
  benchmark: /对标|拆解|竞品|benchmark/i,
  market: /市场|定位|market/i,
  source: /资料|调研|素材|source/i,
};
const KIND = DRAMA_ROLE_ORDER.map((role) => ROLE_PATTERNS[role].source).join('|');

const roleIn = (text: string): DramaRole | undefined =>
  DRAMA_ROLE_ORDER.find((role) => ROLE_PATTERNS[role].test(text));

/** The role that the author means by a name: "script" or 剧本. */
export const roleNamed = (name: string): DramaRole | undefined =>
  DRAMA_ROLE_ORDER.find((role) => role === name) ?? roleIn(simplified(name));

const NUMERAL = '[0-9零〇一二两三四五六七八九十百]{1,7}';
/** Before the number of an episode: EP01, "Episode 1", E01 or S01E01, but not "Step 1". */
const EP = '(?<![a-z])(?:EP(?:ISODE)?[\\s._-]*|(?:^|(?<=S[0-9]{1,3}))E(?=[0-9]))';
/** Between the first and the last of several numbers. */
const TO = '\\s{0,9}[-–—~至到]+\\s{0,9}';
/** Behind the last of them: "1-10合订" and "1-10审稿" are for ten episodes, "05-30天之约" is one with its title. */
const NO_TITLE = `(?=合|${KIND}|(?![\\p{L}\\p{N}]))`;
const EPISODES = new RegExp(
  [
    `${EP}([0-9]+)(?:${TO}(?:${EP})?([0-9]+)${NO_TITLE})?`,
    `(?:第\\s{0,9})?(${NUMERAL})\\s{0,9}集?${TO}第?\\s{0,9}(${NUMERAL})\\s{0,9}集(?!团)`,
    `第\\s{0,9}(${NUMERAL})\\s{0,9}集(?!团)`,
  ].join('|'),
  'iu',
);
const LEADING = '(?=[0-9]{1,3}(?![0-9]))(0*[1-9][0-9]*)';
/**
 * "01 离婚协议", "一、离婚协议" and "1-10 合订" name episodes where they lie among others; "2稿", "3场", "0305" and
 * "一念之差" tell of something else.
 */
const LEADING_EPISODES = new RegExp(
  `^(?:${LEADING}(?:${TO}${LEADING}${NO_TITLE})?(?![0-9稿版场审次轮月年])|\\(?([一二三四五六七八九十百]{1,5})[\\s、.)])`,
  'u',
);
/** Further apart, the second number is a date or the like. */
const MOST_EPISODES = 200;

/** A name, cut at the numbers of its episodes. */
interface CutName {
  readonly episodes: readonly number[];
  readonly before: string;
  readonly behind: string;
}

function cutAt(numbers: RegExp, name: string): CutName | undefined {
  const found = numbers.exec(name);
  if (!found) return undefined;
  const [first = 0, last = 0] = found.slice(1).filter(Boolean).map(numberOf);
  const count = last > first && last - first < MOST_EPISODES ? last - first + 1 : 1;
  return {
    episodes: Array.from({ length: count }, (_, place) => first + place),
    before: name.slice(0, found.index),
    behind: name.slice(found.index + found[0].length),
  };
}

/** Full-width digits and traditional writing are read like all others. */
const plain = (text: string) => simplified(text.normalize('NFKC'));

/** All episodes that a text names: EP05, 第9-11集, 第十二集. */
export const episodesIn = (text: string): readonly number[] =>
  cutAt(EPISODES, plain(text))?.episodes ?? [];

/** The folders and the name of a file, which may leave its number to the folder: "第01集 雨夜/剧本.md". */
function cutPath(path: string, isAmongEpisodes: boolean): readonly CutName[] {
  const names = plain(path)
    .replace(/\.\w+$/, '')
    .split('/');
  const whole = (name: string): CutName => ({ episodes: [], before: name, behind: '' });
  const folders = names.slice(0, -1).map((folder) => cutAt(EPISODES, folder) ?? whole(folder));
  const name = names.at(-1) ?? '';
  const around = folders.findLast(({ episodes }) => episodes.length === 1);
  const file =
    cutAt(EPISODES, name) ??
    (around && { ...around, before: '', behind: name }) ??
    (isAmongEpisodes ? cutAt(LEADING_EPISODES, name) : undefined);
  return [...folders, file ?? whole(name)];
}

/** The episodes that a script, a review or a list of shots is for: in a folder "01 离婚协议.md" is enough. */
export const episodesOfPath = (path: string): readonly number[] =>
  cutPath(path, path.includes('/')).at(-1)?.episodes ?? [];

/** What no title ends with: "剧情大纲", "修改意见". */
const ABOUT =
  '纲|梗概|概要|简介|说明|分析|统计|目录|意见|建议|反馈|字幕|提示词|prompts?|subtitles?|outlines?';
/** What a title may end with: "复仇计划" is one, "写作计划" is none. */
const NOTES = '计划|笔记|记录|报告|清单|notes?|list';
const ENDS_ABOUT = new RegExp(`(?:${ABOUT})$`, 'i');
const HAS_NOTES = new RegExp(NOTES, 'i');
const WORDS_OF_DOCUMENTS = new RegExp(
  `${KIND}|${ABOUT}|${NOTES}|意图|结果|设计|脚本|关系|小传|写作|拍摄|[总表单卡版稿初终定修改第一二三sv0-9 _-]`,
  'giu',
);
/** What pictures are made by. */
const PROMPTS = /提示词|prompt/i;
/** What scripts lie in, or are called, without that word. */
const DRAFTS = /正文|稿|脚本|剧集|第.+季/;

/** "雨夜-分镜表（终稿）" has three, "The Last Shot" is one. */
const phrasesOf = (text: string): readonly string[] =>
  text.split(/[^\p{L}\p{N} _-]+|(?<![a-z])[ _-]+|[ _-]+(?![a-z])/iu).filter(Boolean);

/** A title has words of its own: "最后的镜头". */
const isNoTitle = (phrase: string) => phrase.replace(WORDS_OF_DOCUMENTS, '') === '';

const isNoScript = (phrase: string) =>
  ENDS_ABOUT.test(phrase) ||
  (isNoTitle(phrase) && (HAS_NOTES.test(phrase) || (roleIn(phrase) ?? 'script') !== 'script'));

/** What a name tells of its text. */
const toldBy = ({ before, behind }: CutName) => ({
  words: [before, ...phrasesOf(behind).filter(isNoTitle)].join(' '),
  isNoScript: [before, behind].flatMap(phrasesOf).some(isNoScript),
});

export const isDramaTextPath = (path: string): boolean => /\.(?:md|markdown|txt)$/i.test(path);

/** Whether the text of a path, relative to the work, may be for anything. */
export const mayHaveRole = (path: string): boolean =>
  isDramaTextPath(path) && !path.startsWith('.inkloom/');

export interface DramaPath {
  readonly role?: DramaRole;
  readonly episodes: readonly number[];
  /** Whether it is called so, and not only numbered like an episode. */
  readonly isTold: boolean;
}

const OF_EPISODES: readonly (DramaRole | undefined)[] = ['review', 'shots', 'script'];

/**
 * What a text is for, as far as its path tells. Words for documents say it; whatever else stands behind the
 * number of an episode is its title. With no more than a number and a title, it is the script.
 */
export function readDramaPath(filePath: string): DramaPath {
  const path = plain(normalizeRelativePath(filePath));
  if (!mayHaveRole(path) || isOldDraft(path)) return { episodes: [], isTold: false };
  if (/(?:^|\/)资料\//.test(path) || path.startsWith(`${REFERENCE_FOLDER}/`)) {
    return { role: 'source', episodes: [], isTold: true };
  }
  const folder = path.slice(0, path.lastIndexOf('/') + 1);
  const names = cutPath(path, OF_EPISODES.includes(roleIn(folder)) || DRAFTS.test(folder));
  const episodes = names.at(-1)?.episodes ?? [];
  const told = names.map(toldBy);
  const words = told.map((name) => name.words).join('/');
  // The last word decides: "大纲/剧本/EP01" is a script, "剧本/EP01 大纲" is none.
  const last = told.findLast((name) => name.isNoScript || ROLE_PATTERNS.script.test(name.words));
  const mayBe = (role: DramaRole) => role !== 'script' || !last?.isNoScript;
  const role = DRAMA_ROLE_ORDER.find((each) => ROLE_PATTERNS[each].test(words) && mayBe(each));
  // Some authors plan their shots in the prompts. People and scenes stand there once more.
  if (PROMPTS.test(path)) {
    return { role: role === 'shots' ? role : undefined, episodes, isTold: false };
  }
  if (role) return { role, episodes, isTold: true };
  const isScript = episodes.length > 0 && mayBe('script');
  return { role: isScript ? 'script' : undefined, episodes, isTold: DRAFTS.test(words) };
}
