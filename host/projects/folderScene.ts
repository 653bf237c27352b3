import { join } from 'node:path';
import { episodesIn, isDramaTextPath, readDramaPath } from '../../shared/dramaPaths';
import type { ProjectScene } from '../../shared/records/project';
import { simplified } from '../../shared/simplified';
import { classifyProjectFile, isNamedChapter } from '../../shared/wordCounts';
import { fileExists } from '../disk/existence';
import { listWorkFiles } from '../disk/workFiles';
import { DRAMA_SHEET, SCRIPT_FOLDER } from './dramaSkeleton';

/** Somebody may open a whole disk as one. */
const ENOUGH_FILES = 2000;

const isManuscript = (path: string) => classifyProjectFile(path) === 'manuscript';

/** Some dramas keep their episodes in 正文, and the novel that they were made of in 资料. */
const isChapter = (path: string) =>
  (isNamedChapter(path) || (isManuscript(path) && episodesIn(path).length === 0)) &&
  readDramaPath(path).role !== 'source';

/** "第5集大纲.md" and "剧本/雨夜.md", but not what a novel says of 剧本杀. */
const isOfDrama = (path: string) =>
  readDramaPath(path).role !== 'source' &&
  (episodesIn(path).length > 0 || /(?:剧[本集]|脚本)(?!\p{L})/u.test(simplified(path)));

/** What kind of work lies in a folder, as far as its documents tell. */
export async function detectFolderScene(folder: string): Promise<ProjectScene> {
  const has = (...path: string[]) => fileExists(join(folder, ...path));
  if ((await has(DRAMA_SHEET)) || (await has('.inkloom', 'drama.json'))) return 'short-drama';
  const paths = (await listWorkFiles(folder, ENOUGH_FILES)).paths.filter(isDramaTextPath);
  // Beside its chapters, scripts are what somebody makes of a novel.
  const isDrama = !paths.some(isChapter) && (paths.some(isOfDrama) || (await has(SCRIPT_FOLDER)));
  return isDrama ? 'short-drama' : 'novel';
}
