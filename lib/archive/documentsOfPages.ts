import { groupBy } from '../../shared/groupBy';
import type { ProjectBinding, SceneDefinition, ScenePage } from '../../shared/scenes';
import { inBothWritings, plainName } from '../../shared/simplified';
import { classifyProjectFile, isOldDraft, REFERENCE_FOLDER } from '../../shared/wordCounts';
import { stripFileExtension } from '../manuscript';
import { partOfMany, subjectOf } from './personNames';

/** What authors call the folders and documents that feed a page, the likelier names first. */
const PAGE_NAMES: readonly (readonly [page: string, names: readonly string[]])[] = [
  [
    'characters',
    ['人物库', '人物', '角色', '人物设定', '角色设定', '人设', '主角', '配角', '反派'],
  ],
  ['plot', ['剧情库', '剧情', '大纲', '剧情大纲', '细纲', '卷纲']],
  // 人物设定 tells of the people, though it ends as 力量设定 does: so what tells of the world comes last.
  ['settings', ['设计库', '设定', '世界观', '设定库', '世界观设定', '世界']],
  ['manuscript', ['正文', '章节', '稿件']],
];

const pageCalled = (isCalled: (name: string) => boolean): string | undefined =>
  PAGE_NAMES.find(([, names]) => names.some(isCalled))?.[0];

/** The folder that feeds a page by the built-in table, without its last "/". */
export const pageFolder = ({ source, sourcePath }: ScenePage): string =>
  source === 'files' ? sourcePath.replace(/\/+$/, '') : '';

const topFolder = (path: string): string => path.slice(0, Math.max(0, path.indexOf('/')));

/** The page for which something is named: 人物 and 人物小传 tell of the people, and so does 主要人物 by its ending. */
export function pageNamed(title: string, byEnding = true): string | undefined {
  const name = plainName(title);
  const subject = subjectOf(name);
  const called = pageCalled((usual) => usual === name || usual === subject);
  // 势力与人物 tells of the world too.
  if (called || !byEnding || /[与和及、]/.test(subject)) return called;
  return pageCalled((usual) => subject.endsWith(usual) || name.endsWith(usual));
}

/** The page for which a document among others is named, or its folder among notes, with a file for each person. */
function pageNamedBy(path: string, byEnding = true): string | undefined {
  const folder = topFolder(path);
  const [first = '', ...below] = path.slice(folder ? folder.length + 1 : 0).split('/');
  const title = below.length > 0 ? first : stripFileExtension(first);
  const page = pageNamed(title, byEnding && below.length === 0);
  const kind = page && classifyProjectFile(path);
  // At the top, 新世界 may be a chapter.
  const isChapter =
    kind === 'manuscript' || (!folder && kind !== 'settings' && !pageNamed(title, false));
  return isChapter ? undefined : page;
}

/** How systems and cloud folders name what they put beside a document: "沈砚 (1).md", "沈砚 的冲突副本.md". */
const COPY_MARK = inBothWritings(
  /[\s(（-]+(?:[0-9]+[)）]|(?:\S*的)?(?:冲突)?(?:副本|copy)[)）]?)(?=\.[^.]+$)/i,
);

/** The documents without older copies of notes, which would tell of everything twice. */
export function withoutCopies(paths: readonly string[]): readonly string[] {
  const all = new Set(paths);
  const isCopy = (path: string) => {
    const original = path.replace(COPY_MARK, '');
    return original !== path && all.has(original) && classifyProjectFile(path) !== 'manuscript';
  };
  return paths.filter((path) => !isCopy(path));
}

/**
 * The documents that feed a page: those in its folder, and those that are named for it, be it among the notes on the
 * world or at the top. What somebody's own document says comes before what one long list says of everybody.
 */
export function documentsOfPage(
  page: ScenePage,
  { pages }: SceneDefinition,
  paths: readonly string[],
): readonly string[] {
  const owners = new Map(pages.map((one) => [pageFolder(one), one.id]));
  const pageOf = (path: string) => {
    const folder = topFolder(path);
    const owner = folder && owners.get(folder);
    if (owner && owner !== 'settings') return owner;
    const named = pageNamedBy(path);
    return owner && named !== 'characters' && named !== 'plot' ? owner : named;
  };
  const found = groupBy(
    paths.filter((path) => pageOf(path) === page.id && !isOldDraft(path)),
    topFolder,
  );
  const home = pageFolder(page);
  const isOfWorld = (folder: string) =>
    folder !== home && pageCalled((usual) => usual === plainName(folder)) === 'settings';
  const own = [home, ...[...found.keys()].filter(isOfWorld)].flatMap((one) => found.get(one) ?? []);
  const atTop = found.get('') ?? [];
  // 反派.md has a few of the people at most, and may as well be a chapter.
  const isWhole = (path: string) =>
    pageNamedBy(path, false) === page.id && !partOfMany(stripFileExtension(path));
  const isFound = own.length > 0 || atTop.some(isWhole);
  // Notes may as well lie in a folder of any name: 资料/人物. Where several hold some, one may tell of another work.
  const others = [...found].filter(([folder]) => folder !== '' && folder !== REFERENCE_FOLDER);
  const elsewhere = isFound || others.length > 1 ? [] : others.flatMap(([, notes]) => notes);
  return [...own, ...elsewhere, ...atTop];
}

/** Finds the folder of each page. One without files in it counts as missing. */
export function buildProjectBinding(
  scene: SceneDefinition,
  paths: readonly string[],
): ProjectBinding {
  const folders = new Set(paths.map(topFolder));
  const find = (name: string) =>
    [...folders].find((folder) => [plainName(folder), subjectOf(plainName(folder))].includes(name));
  const bound = scene.pages.flatMap((page) => {
    const usual = pageFolder(page);
    if (!usual) return [];
    const names = PAGE_NAMES.find(([id]) => id === page.id)?.[1] ?? [];
    const other = folders.has(usual) ? undefined : names.map(find).find(Boolean);
    const note = other && `模板默认 ${usual}/，本项目用 ${other}/`;
    return [[page.id, { dirs: [`${other ?? usual}/`], ...(note && { note }) }] as const];
  });
  return { pages: Object.fromEntries(bound) };
}
