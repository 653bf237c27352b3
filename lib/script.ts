import { episodesIn, episodesOfPath } from '../shared/dramaPaths';
import { simplified } from '../shared/simplified';

export interface MarkdownTable {
  readonly headers: readonly string[];
  /** Rows may be shorter or longer than the headers. */
  readonly rows: readonly (readonly string[])[];
}

export interface CharacterSection {
  readonly name: string;
  readonly content: string;
}

export type ReviewVerdict = 'PASS' | 'CONDITIONAL' | 'REJECT';

const idsOf = (episodes: readonly number[]): readonly string[] =>
  episodes.map((episode) => `EP${String(episode).padStart(3, '0')}`);

/** All episodes that the name of a file or another text stands for: EP01, 第一集 or 第41-45集. */
export const dramaEpisodeIds = (text: string): readonly string[] => idsOf(episodesIn(text));
export const dramaEpisodeId = (text: string): string | null => dramaEpisodeIds(text)[0] ?? null;

/** Those of a script, a review or a list of shots. */
export const episodesOfFile = (path: string): readonly string[] => idsOf(episodesOfPath(path));

export function episodeLabel(id: string): string {
  const digits = /^EP0*([0-9]+)$/i.exec(id)?.[1];
  return digits === undefined ? id : `EP${digits.padStart(2, '0')}`;
}

/** The episodes that a row of a plan is for: 3, 第 3 集, or a stage such as 1-10. */
export function episodeIdsFromCell(cell: string): readonly string[] {
  const [numbers] = /^[0-9][0-9\s\p{Pd}~至到]*$/u.exec(cell.replace(/[\s*]+/g, '')) ?? [];
  return dramaEpisodeIds(numbers ? `EP${numbers}` : cell);
}

export const splitRow = (line: string): string[] =>
  line
    .trim()
    .replace(/^\|/, '')
    .replace(/(?<!\\)\|$/, '')
    .split(/(?<!\\)\|/)
    .map((cell) => cell.trim().replaceAll('\\|', '|'));

const isRow = (line: string) => line.trim().startsWith('|');
const isSeparator = (line: string) => /^\|?[\s:|-]+\|?$/.test(line.trim());

/** All tables of a text, those without a row of data included. */
export function parseMarkdownTables(text: string): MarkdownTable[] {
  const lines = text.split(/\r?\n/);
  const tables: MarkdownTable[] = [];
  for (let at = 0; at < lines.length; at++) {
    if (!isRow(lines[at] ?? '') || !isSeparator(lines[at + 1] ?? '')) continue;
    const headers = splitRow(lines[at] ?? '');
    const rows: string[][] = [];
    for (at += 2; isRow(lines[at] ?? ''); at++) rows.push(splitRow(lines[at] ?? ''));
    tables.push({ headers, rows: rows.filter((cells) => cells.some(Boolean)) });
  }
  return tables;
}

/** Only the first table counts, and only when it has a row of data. */
export function parseFirstMarkdownTable(text: string): MarkdownTable | null {
  const [table] = parseMarkdownTables(text);
  return table && table.rows.length > 0 ? table : null;
}

const tableRows = (text: string): string[] =>
  text
    .split(/\r?\n/)
    .map((line) => line.trim())
    .filter((line) => line.length > 1 && line.startsWith('|') && line.endsWith('|'))
    .filter((line) => !/^[\s:|-]*$/.test(line));

/**
 * The shots of a plan: the numbered rows of its tables, else the shot ids that it names, else the rows of
 * its first table, where they are numbered in words.
 */
export function countShotRows(text: string): number {
  const shots = tableRows(simplified(text)).filter((row) =>
    /^(?:SH?|镜头?)?\s*\d/i.test(row.split('|')[1]?.replace(/^[\s*_`]+/, '') ?? ''),
  );
  const named = text.match(/SH\d+/g) ?? [];
  return shots.length || named.length || (parseFirstMarkdownTable(text)?.rows.length ?? 0);
}

/** What stands first is the verdict; behind it may be told what was sent back before. */
const VERDICT =
  /(?<REJECT>reject|拒绝|退回|打回|不合格|(?:[不未没][予能可宜获]?|不建议|没有|无法|难以)通过)|(?<CONDITIONAL>conditional|有?(?<!无)条件[的地]?通过|(?:改[后完]|[才就]能)[^\s\p{P}不没未]{0,9}通过)|(?<PASS>pass|通过)/iu;
/** One that ends its clause: 「这一集可以通过。」, but not 「林晚通过了考核」 or a word that is quoted. */
const SAID = `(?:${VERDICT.source})(?:ed|ly|了|修改|重写)?(?![\\p{L}」”])`;
/** Of a form: boxes that nobody ticked, and all verdicts side by side. */
const OFFERED = new RegExp(`\\[ \\].*|(?:[^\\p{L}\\n]{0,9}(?:${VERDICT.source})){3}`, 'giu');

const CONCLUSION = /(?:结论|verdict)\s*[:：]?\s*.*/gi;
const BEGINNING = new RegExp(`^[^\\p{L}\\p{Zl}\\p{Zp}\\n\\r]*${SAID}`, 'gimu');
/** People of the story refuse as well, and a scene may be 不合格 in an episode that passes. */
const ANYWHERE = new RegExp(`(?!不合格|(?<=[^\\P{L}集稿议])拒绝)${SAID}`, 'giu');

function verdictIn(text: string): ReviewVerdict | undefined {
  const found = Object.entries(VERDICT.exec(text)?.groups ?? {}).find(([, words]) => words);
  return found?.[0] as ReviewVerdict | undefined;
}

/** A verdict stands behind the word 结论, or begins its line. Without one, the strictest that is said counts. */
function verdictOf(review: string): ReviewVerdict | undefined {
  const text = review.replace(OFFERED, '');
  const [concluded, begun, said] = [CONCLUSION, BEGINNING, ANYWHERE].map((place) =>
    (text.match(place) ?? []).map(verdictIn).filter(Boolean),
  );
  const strictest = (['REJECT', 'CONDITIONAL', 'PASS'] as const).find((one) => said?.includes(one));
  return concluded?.[0] ?? begun?.[0] ?? strictest;
}

/**
 * What a further look begins with: "# EP01 二审", "二审：通过". "## 复审要求" belongs to the one before, and the
 * number in "# EP03 审稿" to its episode.
 */
const ROUND =
  /^(?:#.*?|[^\p{L}\p{Zl}\p{Zp}\n\r]*)(?:(?:第\s*)?([一二三四五]|(?<![A-Za-z0-9])[1-5])(?:\s*[次轮]\s*)?|([初复再重终]))审[稿核]?(?:结[论果]|意见|报告|记录)?(?!\p{L})/gmu;
const ROUNDS = ['初一1', '复再重二2', '三3', '四4', '五5', '终'];

const roundOf = ([, numeral, word]: RegExpExecArray): number =>
  ROUNDS.findIndex((names) => names.includes(numeral ?? word ?? ''));

/** Which look at its script the name of a review tells of: 1 for "EP03 二审.md", 0 for the first. */
const reviewRound = (name: string): number =>
  Math.max(0, ...[...`# ${simplified(name)}`.matchAll(ROUND)].map(roundOf));

/**
 * The file that counts for each episode, of several in the order in which they were changed: one of its own comes
 * before a shared one, a further review before the first, and what was changed last before older drafts.
 */
export function filesByEpisode<File extends { readonly path: string; readonly name: string }>(
  files: readonly File[],
): ReadonlyMap<string, File> {
  const named = files
    .map((file) => ({ file, ids: episodesOfFile(file.path) }))
    .sort(
      (a, b) => b.ids.length - a.ids.length || reviewRound(a.file.name) - reviewRound(b.file.name),
    );
  return new Map(named.flatMap(({ file, ids }) => ids.map((id) => [id, file] as const)));
}

/** The reviews of one file, the last round first, whether it stands at the end or on top. */
function reviewsIn(written: string): readonly string[] {
  const text = simplified(written);
  const starts = [...text.matchAll(ROUND)];
  const reviews = starts.map((start, at) => ({
    round: roundOf(start),
    text: text.slice(start.index + start[0].length, starts[at + 1]?.index),
  }));
  return [{ round: 0, text: text.slice(0, starts[0]?.index) }, ...reviews]
    .reverse()
    .sort((a, b) => b.round - a.round)
    .map((review) => review.text);
}

/** The latest conclusion counts. A review without any has no verdict. */
export const parseReviewVerdict = (text: string): ReviewVerdict | null =>
  reviewsIn(text).map(verdictOf).find(Boolean) ?? null;

const BEGINS_WITH_EPISODE = new RegExp(`^[^\\p{L}]*(?:${SAID}[^\\p{L}]*)?(?:EP|第)`, 'iu');

/** The episodes that a line begins with: "## EP03 两本账", "退回：第 3 集、第 4 集", "| 3 | 退回 |". */
function episodesOfLine(line: string): readonly string[] {
  if (isRow(line)) return episodeIdsFromCell(splitRow(line)[0] ?? '');
  return BEGINS_WITH_EPISODE.test(line) ? line.split('、').flatMap(dramaEpisodeIds) : [];
}

/** What is said of the episode alone, below its heading or in a line of its own, counts before what is said of all. */
function verdictOn(id: string, review: string): ReviewVerdict | undefined {
  let section: readonly string[] = [];
  let depth = 0;
  const [own, shared]: [string[], string[]] = [[], []];
  for (const line of review.split(/\n|(?<=[，,；;。])(?:其中|但)?(?=\s*(?:EP|第))/i)) {
    const named = episodesOfLine(line);
    const level = /^#*/.exec(line)?.[0].length ?? 0;
    if (level > 0 && (level <= depth || named.length > 0)) [section, depth] = [named, level];
    const meant = section.length === 1 || named.length === 0 ? section : named;
    if (meant.join() === id) own.push(line);
    else if (meant.length === 0 || meant.includes(id)) shared.push(line);
  }
  return verdictOf(own.join('\n')) ?? verdictOf(shared.join('\n'));
}

/** What a review says of an episode: one that is for several may judge each of them. */
export function reviewVerdict(text: string, id: string, path = ''): ReviewVerdict | null {
  if (episodesOfFile(path).length < 2) return parseReviewVerdict(text);
  const verdicts = reviewsIn(text).map((review) => verdictOn(id, review));
  return verdicts.find(Boolean) ?? null;
}

const REVIEW_LABELS: Readonly<Record<ReviewVerdict, string>> = {
  PASS: '通过',
  CONDITIONAL: '有条件通过',
  REJECT: '退回',
};

export const reviewLabel = (verdict: ReviewVerdict | null | undefined): string =>
  verdict ? REVIEW_LABELS[verdict] : '未审';

const GENERIC_CHARACTER_HEADINGS =
  /^(?:人物关系|人物卡|人物表|角色表|人物总览|角色总览|人物说明|人物档案|角色档案|说明|目录|索引|人物库|角色库)(?:[（(][^）)]*[）)])?$/;

interface OpenHeading {
  readonly level: number;
  /** Only a character collects lines. */
  readonly character?: { readonly name: string; readonly lines: string[] };
}

/** Cuts a document into one card for each character, deeper headings included in the card. */
export function parseCharacterSections(text: string): CharacterSection[] {
  const characters: NonNullable<OpenHeading['character']>[] = [];
  let open: OpenHeading[] = [];
  for (const line of text.split(/\r?\n/)) {
    const heading = /^(#{1,6})\s+(\S.*)$/.exec(line.trim());
    const level = heading?.[1]?.length ?? 0;
    if (heading) open = open.filter((outer) => outer.level < level);
    const owner = open.findLast((outer) => outer.character)?.character;
    if (owner) owner.lines.push(line);
    if (!heading) continue;
    const name = (heading[2] ?? '')
      .replaceAll('**', '')
      .replace(/^(?:[0-9]+[.、)）]|[一二三四五六七八九十]+[、.）)])\s*/, '')
      .replace(/^(?:角色|人物)\s*[:：]\s*/, '')
      .trim();
    const isCharacter =
      !owner && [2, 3].includes(level) && name && !GENERIC_CHARACTER_HEADINGS.test(name);
    const character = isCharacter ? { name, lines: [line] } : undefined;
    if (character) characters.push(character);
    open.push({ level, ...(character && { character }) });
  }
  return characters.map(({ name, lines }) => ({ name, content: lines.join('\n').trim() }));
}
