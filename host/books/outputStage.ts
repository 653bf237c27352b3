import type { DeconstructionStage } from '../../shared/records/deconstruction';
import { CLEAN_OUT_DIR, RUNS_DIR, SOURCE_PACKAGE_DIRS } from './library';
import { walkFilled } from './textFiles';

export const SIX_MODULE_DIRS = [
  '剧情库',
  '角色与势力库',
  '力量与战斗',
  '世界观',
  '赛道特色',
  '文风DNA',
];
const FINAL_FILES = ['爽点.md', '索引.md'];
const FINAL_DIRS = ['立项'];

/** Batches and their archives are no results yet. */
const STAGE_SKIP_DIRS: ReadonlySet<string> = new Set([
  RUNS_DIR,
  ...SOURCE_PACKAGE_DIRS,
  CLEAN_OUT_DIR,
  '_temp',
]);

export interface OutputState {
  readonly stage: DeconstructionStage;
  /** How many of the expected folders and files are there. */
  readonly parts: number;
}

/** How far the results of a run are, from the folder that it writes them into. Only what holds text counts. */
export async function detectStage(versionDir: string): Promise<OutputState> {
  const entries = await walkFilled(versionDir, STAGE_SKIP_DIRS);
  const files = entries.filter(({ isFolder }) => !isFolder);
  const names = new Set(files.map(({ name }) => name));
  const folders = new Set(files.flatMap(({ path }) => path.split('/').slice(0, -1)));
  const modules = SIX_MODULE_DIRS.filter((name) => folders.has(name)).length;
  const closing = [
    ...FINAL_FILES.filter((name) => names.has(name)),
    ...FINAL_DIRS.filter((name) => folders.has(name)),
  ].length;
  const isWhole =
    modules === SIX_MODULE_DIRS.length && closing === FINAL_FILES.length + FINAL_DIRS.length;
  return { stage: isWhole ? 'done' : modules > 0 ? 'l2' : 'l1', parts: modules + closing };
}
