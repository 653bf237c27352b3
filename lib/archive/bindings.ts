import type { ProjectBinding, SceneDefinition, ScenePage } from '../../shared/scenes';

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
  const exists = (folder: string) => paths.some((path) => path.startsWith(`${folder}/`));
  const bound = scene.pages.flatMap((page) => {
    const usual = pageFolder(page);
    if (!usual) return [];
    const other = exists(usual) ? undefined : FALLBACK_PAGE_DIRECTORIES.get(page.id)?.find(exists);
    const note = other && `模板默认 ${usual}/，本项目用 ${other}/`;
    return [[page.id, { dirs: [`${other ?? usual}/`], ...(note && { note }) }] as const];
  });
  return { pages: Object.fromEntries(bound) };
}
