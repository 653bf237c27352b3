import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { ProjectScene } from '../../shared/records/project';
import { simplified } from '../../shared/simplified';
import { fileExists } from '../disk/jsonFiles';
import { DRAMA_SHEET } from './dramaSkeleton';

const NUMERAL = '[0-9一二三四五六七八九十百]+';
/** Beside these, scripts are what somebody makes of a novel. */
const OF_A_NOVEL = new RegExp(`^(?:正文|章节|稿件)$|第\\s*${NUMERAL}\\s*[章卷]|^卷`);
/** What older dramas hold at their top: "剧本", "EP05.md", "第5集 雨夜.md". */
const OF_A_DRAMA = new RegExp(`剧本$|^EP[\\s._-]*[0-9]|^第\\s*${NUMERAL}\\s*集`, 'i');

/** What kind of work lies in a folder, as far as its documents tell. */
export async function detectFolderScene(folder: string): Promise<ProjectScene> {
  const names = (await readdir(folder)).map(simplified);
  const hasAny = (pattern: RegExp) => names.some((name) => pattern.test(name));
  const isDrama =
    names.includes(DRAMA_SHEET) ||
    (hasAny(OF_A_DRAMA) && !hasAny(OF_A_NOVEL)) ||
    (await fileExists(join(folder, '.inkloom', 'drama.json')));
  return isDrama ? 'short-drama' : 'novel';
}
