import { numberOf } from './numerals';
import { baseName, normalizeRelativePath } from './paths';
import { simplified } from './simplified';
import { inNameOrder } from './sorting';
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

/** Glob patterns by which the author pins files to a role. */
export type DramaRoleConfig = Readonly<Partial<Record<DramaRole, readonly string[]>>>;

/** The files of every configured role, as the host found them. */
export type DramaRolePaths = Readonly<Partial<Record<DramaRole, readonly string[]>>>;

export interface DramaFile {
  readonly path: string;
  readonly name: string;
}

export type DramaRoleGroups = Readonly<Record<DramaRole, readonly DramaFile[]>>;

interface FileEntry {
  readonly path: string;
  readonly name?: string;
}

const ROLE_PATTERNS: Readonly<Record<DramaRole, RegExp>> = {
  delivery: /交付|发行|delivery/i,
  review: /审稿|审核|review/i,
  shots: /镜头|分镜|shot|storyboard/i,
  script: /剧本|台本|script/i,
  beats: /分集|卡点|集纲|粗纲|脉络|episode[_\s-]*plan/i,
  characters: /人物|角色|character/i,
  scenes: /场景|视觉|scene|visual/i,
  story: /故事核|故事|story|premise/i,
  benchmark: /对标|拆解|竞品|benchmark/i,
  market: /市场|定位|market/i,
  source: /资料|调研|素材|source/i,
};

/** A storyline tells what happens across the episodes; what is planned for each stands elsewhere. */
export const isStoryline = (fileName: string): boolean => simplified(fileName).includes('脉络');

export const isDramaTextPath = (path: string): boolean => /\.(?:md|markdown|txt)$/i.test(path);

const mayHaveRole = (path: string) => isDramaTextPath(path) && !path.startsWith('.inkloom/');

const roleIn = (text: string): DramaRole | undefined =>
  DRAMA_ROLE_ORDER.find((role) => ROLE_PATTERNS[role].test(text));

/** The role that the author means by a name: "script" or 剧本. */
export const roleNamed = (name: string): DramaRole | undefined =>
  DRAMA_ROLE_ORDER.find((role) => role === name) ?? roleIn(simplified(name));

const KIND = DRAMA_ROLE_ORDER.map((role) => ROLE_PATTERNS[role].source).join('|');

/** Before the number of an episode: EP01, "EP 01" or EP-01. */
export const EP = 'EP[\\s._-]*';
/** Between the first and the last of several numbers. */
export const TO = '\\s*[-–—~～至到]+\\s*';
/** Behind the last of them: "1-10合订" and "1-10审稿" are for ten episodes, "05-30天之约" is one with its title. */
export const NO_TITLE = `(?=合|${KIND}|(?![\\p{L}\\p{N}]))`;
const LEADING_NUMBER = '(?=[0-9]{1,3}(?![0-9]))0*[1-9][0-9]*';
const LEADING_NUMBERS = new RegExp(
  `^${LEADING_NUMBER}(?:${TO}${LEADING_NUMBER}${NO_TITLE})?(?![0-9稿版场审次轮月年])`,
  'u',
);

/**
 * "01 离婚协议" and "1-10 合订" name episodes where they lie among others; "2稿", "3场" and "0305" tell of
 * something else.
 */
export const leadingEpisodes = (name: string): string | undefined =>
  LEADING_NUMBERS.exec(name)?.[0];

const NUMERAL = '[0-9零〇一二两三四五六七八九十百]+';
const EPISODE = new RegExp(
  `(?<![a-z])${EP}[0-9]+|(?:第\\s*|${NUMERAL}\\s*集?${TO}第?\\s*)${NUMERAL}\\s*集(?!团)`,
  'i',
);
const OF_A_DOCUMENT =
  '意见|意图|报告|记录|结果|统计|说明|设计|大纲|清单|脚本|关系|小传|list|notes?|s|[总表单卡版稿初终定修改第一二三v]';
/** What a file is, somewhere behind its number and title: "审稿意见", "分镜表". */
const KIND_ALONE = new RegExp(
  `(?<!\\p{L})(?:${KIND})(?:${KIND}|${OF_A_DOCUMENT})*(?!\\p{L})`,
  'giu',
);
/** What is written about an episode: "大纲", "EP003-修改意见". A title may end so as well: "复仇计划". */
const ABOUT_EPISODES = new RegExp(
  `(?<!\\p{L})(?:剧[本情]|故事|爽点|写作|拍摄|${OF_A_DOCUMENT})*(?:[大细粗]?纲|梗概|概要|简介|计划|说明|统计|目录|总表|笔记|分析|意见|建议|反馈|记录|字幕|文案)(?:${OF_A_DOCUMENT})*(?!\\p{L})`,
  'iu',
);
/** What pictures are made by: a plan of shots at most, and only where there is no other. */
const PROMPTS = /提示词|prompt/i;

/** The words of a file's name that may tell its role: the title of an episode may hold any. */
function tellingWords(name: string, isAmongEpisodes: boolean): string {
  const numbers = isAmongEpisodes ? leadingEpisodes(name) : undefined;
  const [episode = numbers] = EPISODE.exec(name) ?? [];
  if (episode === undefined) return name;
  const [before = '', ...behind] = name.split(episode);
  return [before, ...(behind.join(' ').match(KIND_ALONE) ?? [])].join(' ');
}

const NUMERALS = new RegExp(NUMERAL, 'g');
const MOST_EPISODES = 200;

/** All episodes that a name tells: EP05, 第9-11集, or 05 among others. */
function episodesIn(name: string, isAmongEpisodes: boolean): readonly number[] {
  const numbers = isAmongEpisodes ? leadingEpisodes(name) : undefined;
  const [first, last = first] = ((EPISODE.exec(name)?.[0] ?? numbers)?.match(NUMERALS) ?? []).map(
    numberOf,
  );
  if (first === undefined || last === undefined) return [];
  const count = Math.min(Math.max(1, last - first + 1), MOST_EPISODES);
  return Array.from({ length: count }, (_, place) => first + place);
}

interface PathReading {
  readonly role?: DramaRole;
  readonly episodes: readonly number[];
  /** Whether another file that is for the same episodes knows better. */
  readonly isGuess?: boolean;
}

const NO_ROLE: PathReading = { episodes: [] };

/** What a path tells by its own words, folder names included. */
function readPath(filePath: string): PathReading {
  const path = simplified(normalizeRelativePath(filePath));
  if (!mayHaveRole(path) || isOldDraft(path)) return NO_ROLE;
  if (/(?:^|\/)资料\//.test(path) || path.startsWith(`${REFERENCE_FOLDER}/`)) {
    return { role: 'source', episodes: [] };
  }
  const name = baseName(path).replace(/\.\w+$/, '');
  const folder = path.slice(0, path.length - baseName(path).length);
  const isAmongEpisodes =
    ['review', 'shots', 'script'].includes(roleIn(folder) ?? '') || /正文|第.+季/.test(folder);
  const episodes = episodesIn(name, isAmongEpisodes);
  const told = roleIn(folder + tellingWords(name, isAmongEpisodes));
  // Of an episode there is first of all its script, wherever it lies.
  const role = told ?? (episodes.length > 0 ? 'script' : undefined);
  const isPrompts = PROMPTS.test(path);
  const isAbout = episodes.length > 0 && ABOUT_EPISODES.test(folder + name.replace(EPISODE, ' '));
  if ((!told && isAbout) || (role !== 'shots' && isPrompts)) return NO_ROLE;
  // Drafts lie in folders of their own, or at the top: "终稿/第5集.md".
  const isElsewhere = !told && folder !== '' && !/稿|正文/.test(folder);
  return { role, episodes, isGuess: isPrompts || isElsewhere || (isAbout && role !== 'review') };
}

export const detectDramaRole = (path: string): DramaRole | undefined => readPath(path).role;

/**
 * The role of each path among the others: the subtitles of an episode bear its number too, and are its
 * script only where there is no other.
 */
function detectRoles(entries: readonly FileEntry[]): (path: string) => DramaRole | undefined {
  const readings = new Map(
    entries.map(({ path }) => [normalizeRelativePath(path), readPath(path)]),
  );
  const known = new Set(
    [...readings.values()].flatMap(({ role, episodes, isGuess }) =>
      isGuess ? [] : episodes.map((episode) => `${role} ${episode}`),
    ),
  );
  return (path) => {
    const { role, episodes, isGuess } = readings.get(path) ?? NO_ROLE;
    const isKnown = episodes.some((episode) => known.has(`${role} ${episode}`));
    return isGuess && isKnown ? undefined : role;
  };
}

/**
 * Deliberately not a glob library's rules: "**" needs its slashes, braces are plain characters and
 * letter case does not count.
 */
const globParts = (glob: string): readonly string[] =>
  normalizeRelativePath(glob)
    .replace(/\/$/, '/**')
    .replace(/\*{2,}/g, '**')
    .toLowerCase()
    .match(/\*\*|./gsu) ?? [];

function standsFor(part: string, character: string | undefined): boolean {
  if (part === '**') return true;
  return part === '*' || part === '?' ? character !== '/' : part === character;
}

/**
 * Goes along the path once for each part of the pattern. A regular expression could take for ever, and
 * patterns come with the works of strangers.
 */
function matchesGlob(parts: readonly string[], characters: readonly string[]): boolean {
  // Which beginnings of the path, by their length, the pattern fits so far.
  let fitting = [true, ...characters.map(() => false)];
  for (const part of parts) {
    const before = fitting;
    let isFitting = false;
    fitting = before.map((wasFitting, length) => {
      const goesOn = length > 0 && standsFor(part, characters[length - 1]);
      isFitting = part.startsWith('*')
        ? wasFitting || (isFitting && goesOn)
        : goesOn && before[length - 1] === true;
      return isFitting;
    });
    if (!fitting.includes(true)) return false;
  }
  return fitting.at(-1) === true;
}

function groupFiles(
  entries: readonly FileEntry[],
  roleOf: (path: string) => DramaRole | undefined,
): DramaRoleGroups {
  const groups = Object.fromEntries(
    DRAMA_ROLE_ORDER.map((role) => [role, [] as DramaFile[]]),
  ) as Record<DramaRole, DramaFile[]>;
  const taken = new Set<string>();
  for (const entry of entries) {
    const path = normalizeRelativePath(entry.path);
    if (!mayHaveRole(path) || taken.has(path)) continue;
    taken.add(path);
    const role = roleOf(path);
    if (role) groups[role].push({ path, name: entry.name || baseName(path) });
  }
  for (const role of DRAMA_ROLE_ORDER) {
    groups[role] = inNameOrder(groups[role], ({ path }) => path);
  }
  return groups;
}

const isConfigured = (config: DramaRoleConfig | undefined, role: DramaRole) =>
  (config?.[role]?.length ?? 0) > 0;

/** A configured role holds what its patterns match and nothing else. */
export function resolveDramaRoles(
  entries: readonly FileEntry[],
  config?: DramaRoleConfig,
): DramaRoleGroups {
  const matchers = DRAMA_ROLE_ORDER.flatMap((role) =>
    (config?.[role] ?? []).map((glob) => ({ role, parts: globParts(glob) })),
  );
  const detect = detectRoles(entries);
  return groupFiles(entries, (path) => {
    const characters = matchers.length > 0 ? [...path.toLowerCase()] : [];
    const pinned = matchers.find(({ parts }) => matchesGlob(parts, characters));
    if (pinned) return pinned.role;
    const role = detect(path);
    return role && !isConfigured(config, role) ? role : undefined;
  });
}

/** The table by which pages group files as the host does, without reading the author's patterns. */
export const toDramaRolePaths = (
  groups: DramaRoleGroups,
  config?: DramaRoleConfig,
): DramaRolePaths =>
  Object.fromEntries(
    DRAMA_ROLE_ORDER.filter((role) => isConfigured(config, role)).map((role) => [
      role,
      groups[role].map(({ path }) => path),
    ]),
  );

export function applyDramaRolePaths(
  entries: readonly FileEntry[],
  table: DramaRolePaths = {},
): DramaRoleGroups {
  const listed = new Map(
    DRAMA_ROLE_ORDER.flatMap((role) =>
      (table[role] ?? []).map((path) => [normalizeRelativePath(path), role] as const),
    ),
  );
  const detect = detectRoles(entries);
  return groupFiles(entries, (path) => {
    const role = listed.get(path) ?? detect(path);
    return role && (listed.has(path) || !table[role]) ? role : undefined;
  });
}
