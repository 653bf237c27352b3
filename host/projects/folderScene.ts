import { join } from 'node:path';
import type { ProjectScene } from '../../shared/records/project';
import { fileExists } from '../disk/jsonFiles';
import { DRAMA_SHEET } from './dramaSkeleton';

const DRAMA_MARKS = [DRAMA_SHEET, '05-剧本', join('.inkloom', 'drama.json')];

/** What kind of work lies in a folder, as far as its documents tell. */
export async function detectFolderScene(folder: string): Promise<ProjectScene> {
  const marks = await Promise.all(DRAMA_MARKS.map((mark) => fileExists(join(folder, mark))));
  return marks.includes(true) ? 'short-drama' : 'novel';
}
