import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { ProjectScene } from '../../shared/records/project';
import { simplified } from '../../shared/simplified';
import { fileExists } from '../disk/jsonFiles';
import { DRAMA_SHEET } from './dramaSkeleton';

/** Beside these, scripts are what somebody makes of a novel. */
const CHAPTER_FOLDERS = ['正文', '章节', '稿件'];

/** What kind of work lies in a folder, as far as its documents tell. */
export async function detectFolderScene(folder: string): Promise<ProjectScene> {
  const names = (await readdir(folder)).map(simplified);
  const has = (name: string) => names.includes(name);
  const isDrama =
    has(DRAMA_SHEET) ||
    (has('05-剧本') && !CHAPTER_FOLDERS.some(has)) ||
    (await fileExists(join(folder, '.inkloom', 'drama.json')));
  return isDrama ? 'short-drama' : 'novel';
}
