/*
 * Writes a novel of three thousand Markdown files to the disk, a folder for every hundred, and can
 * make a project of it. The paths come back in the order of the chapters, so chapter n is at index
 * n - 1 and callers can pick chapters by place.
 */
import { mkdir, mkdtemp, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { createProject } from '../host/projects/newProject';
import type { ProjectRecord } from '../shared/records/project';
import { home } from './home';

const CHAPTERS = 3000;

/** Chinese text, about 250 bytes a line, no two chapters alike. */
const chapterText = (chapter: number, length: number): string => {
  const lines = Array.from(
    { length },
    (_, line) =>
      `第${chapter}章第${line}段：雨落在渡口的青石上，他把灯笼举高了一些，雾里传来桨声，一下，又一下，像有人在数着旧事。她没有回头，只把伞沿压低，说今夜的船不等人，明朝的潮水也不等人。`,
  );
  // A heading and blank lines between the paragraphs make each line a Markdown paragraph of its
  // own.
  return `# 第${chapter}章\n\n${lines.join('\n\n')}\n`;
};

/** Three thousand chapters in thirty volumes. */
export async function layManuscript(folder: string, lines: number): Promise<string[]> {
  const paths: string[] = [];
  for (let chapter = 1; chapter <= CHAPTERS; chapter++) {
    // Chapter 100 gives volume 1 and chapter 101 gives volume 2.
    const volume = join(folder, '正文', `第${Math.ceil(chapter / 100)}卷`);
    // Chapters 1, 101, 201 and so on open a volume. Its folder has to be there before the first
    // file, since `writeFile` makes none.
    if (chapter % 100 === 1) await mkdir(volume, { recursive: true });
    const path = join(volume, `第${chapter}章.md`);
    await writeFile(path, chapterText(chapter, lines));
    paths.push(path);
  }
  return paths;
}

/** A work of three thousand chapters. */
export async function layLongWork(lines: number): Promise<{
  readonly project: ProjectRecord;
  readonly paths: readonly string[];
}> {
  const folderPath = await mkdtemp(join(home, '长篇-'));
  const paths = await layManuscript(folderPath, lines);
  return { project: await createProject({ name: '长篇', folderPath }), paths };
}
