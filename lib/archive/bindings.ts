import type { ProjectBinding, SceneDefinition, ScenePage } from '../../shared/scenes';
import { simplified } from '../../shared/simplified';

/** Other names that authors give to the folder of a page, the likelier first. */
const FALLBACK_PAGE_DIRECTORIES: ReadonlyMap<string, readonly string[]> = new Map([
  ['settings', ['设定', '世界观', '设定库']],
  ['characters', ['人物', '角色', '人物设定']],
  ['plot', ['剧情', '大纲', '细纲', '卷纲']],
  ['manuscript', ['章节', '稿件']],
]);

/** The folder that feeds a page by the built-in table, without its last "/". */
export const pageFolder = ({ source, sourcePath }: ScenePage): string =>
  source === 'files' ? sourcePath.replace(/\/+$/, '') : '';

/** Finds the folder of each page. One without files in it counts as missing. */
export function buildProjectBinding(
  scene: SceneDefinition,
  paths: readonly string[],
): ProjectBinding {
  const folders = new Set(paths.map((path) => path.slice(0, Math.max(0, path.indexOf('/')))));
  const find = (name: string) => [...folders].find((folder) => simplified(folder) === name);
  const bound = scene.pages.flatMap((page) => {
    const usual = pageFolder(page);
    if (!usual) return [];
    const others = [usual, ...(FALLBACK_PAGE_DIRECTORIES.get(page.id) ?? [])];
    const other = folders.has(usual) ? undefined : others.map(find).find(Boolean);
    const note = other && `模板默认 ${usual}/，本项目用 ${other}/`;
    return [[page.id, { dirs: [`${other ?? usual}/`], ...(note && { note }) }] as const];
  });
  return { pages: Object.fromEntries(bound) };
}
