import type { ProjectBinding, SceneDefinition, ScenePage } from '../../shared/scenes';
import { plainName } from '../../shared/simplified';
import { classifyProjectFile, isOldDraft, REFERENCE_FOLDER } from '../../shared/wordCounts';
import { stripFileExtension } from '../manuscript';
import { subjectOf } from './personNames';

/** Other names that authors give to what feeds a page, the likelier first. */
const FALLBACK_PAGE_DIRECTORIES: ReadonlyMap<string, readonly string[]> = new Map([
  ['settings', ['设定', '世界观', '设定库', '世界观设定', '世界']],
  ['characters', ['人物', '角色', '人物设定']],
  ['plot', ['剧情', '大纲', '细纲', '卷纲']],
  ['manuscript', ['章节', '稿件']],
]);

/** The folder that feeds a page by the built-in table, without its last "/". */
export const pageFolder = ({ source, sourcePath }: ScenePage): string =>
  source === 'files' ? sourcePath.replace(/\/+$/, '') : '';

const topFolder = (path: string): string => path.slice(0, Math.max(0, path.indexOf('/')));

const usualNames = (page: ScenePage): readonly string[] => [
  pageFolder(page),
  ...(FALLBACK_PAGE_DIRECTORIES.get(page.id) ?? []),
];

/**
 * The documents in this folder that bear the name of a page's folder, in place of one or beside it: 人物小传
 * as well as 人物. Among notes, 主要人物 and 剧情大纲 do so too; beside the folders may lie chapters of any title.
 */
export const documentsNamedFor = (
  page: ScenePage,
  paths: readonly string[],
  folder = '',
): string[] => {
  const prefix = folder && `${folder}/`;
  const usual = usualNames(page);
  const isNamedFor = (file: string) => {
    const name = plainName(stripFileExtension(file));
    const subject = subjectOf(name);
    if (usual.includes(name) || usual.includes(subject)) return true;
    // 势力与人物 tells of the world too.
    return (
      folder !== '' &&
      !/[与和及、]/.test(subject) &&
      usual.some((end) => subject.endsWith(end) || name.endsWith(end))
    );
  };
  return paths.filter((path) => {
    const place = path.startsWith(prefix) ? path.slice(prefix.length) : '/';
    const end = place.indexOf('/');
    // Notes may have a folder for each page, with a file for each person. At the top, the chapters lie deeper.
    const isNamed =
      end < 0 ? isNamedFor(place) : folder !== '' && usual.includes(plainName(place.slice(0, end)));
    return isNamed && classifyProjectFile(path) !== 'manuscript';
  });
};

/**
 * Notes may as well lie in a folder of any name: 资料/人物. Where several hold some for this page, one may tell of
 * another work.
 */
export function documentsInOtherFolder(
  page: ScenePage,
  { pages }: SceneDefinition,
  paths: readonly string[],
): string[] {
  const known = ['', REFERENCE_FOLDER, ...pages.map(pageFolder)];
  // 人物设定 tells of the people, though it ends as 力量设定 does.
  const others = pages.filter(
    (other) => page.id === 'settings' && other !== page && pageFolder(other),
  );
  const found = [...new Set(paths.map(topFolder))]
    .filter((folder) => !known.includes(folder))
    .map((folder) => {
      const ofOthers = others.flatMap((other) => documentsNamedFor(other, paths, folder));
      const named = documentsNamedFor(page, paths, folder);
      return named.filter((path) => !ofOthers.includes(path) && !isOldDraft(path));
    })
    .filter(({ length }) => length > 0);
  return found.length === 1 ? found.flat() : [];
}

/** Finds the folder of each page. One without files in it counts as missing. */
export function buildProjectBinding(
  scene: SceneDefinition,
  paths: readonly string[],
): ProjectBinding {
  const folders = new Set(paths.map(topFolder));
  const find = (name: string) => [...folders].find((folder) => plainName(folder) === name);
  const bound = scene.pages.flatMap((page) => {
    const usual = pageFolder(page);
    if (!usual) return [];
    const other = folders.has(usual) ? undefined : usualNames(page).map(find).find(Boolean);
    const note = other && `模板默认 ${usual}/，本项目用 ${other}/`;
    return [[page.id, { dirs: [`${other ?? usual}/`], ...(note && { note }) }] as const];
  });
  return { pages: Object.fromEntries(bound) };
}
