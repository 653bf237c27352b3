/*
 * Times a snapshot of a folder of 30,000 small files against `find` and `sha256sum` reading the
 * same files. The folder is filled once, outside the timings, and the two then take turns on it.
 * The result is the middle of the ratios, so a figure below 1 means that the snapshot was quicker.
 */
import { execFile } from 'node:child_process';
import { mkdir, mkdtemp, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { snapshotProjectFiles } from '../host/workspace/snapshots';
import { home } from './home';
import type { Figure } from './index';
import { middleOf, timeOf } from './measure';

const FOLDERS = 100;
const FILES_A_FOLDER = 300;
const RUNS = 5;
const NOTE = '雨落在渡口的青石上，他把灯笼举高了一些，雾里传来桨声，一下，又一下。\n'.repeat(20);

const run = promisify(execFile);

/** A folder with everything that an author has collected in twenty years. */
export async function snapshot(): Promise<readonly Figure[]> {
  const folderPath = await mkdtemp(join(home, '资料-'));
  for (let folder = 0; folder < FOLDERS; folder++) {
    const path = join(folderPath, `第${folder}箱`);
    await mkdir(path);
    await Promise.all(
      Array.from({ length: FILES_A_FOLDER }, (_, file) =>
        writeFile(join(path, `${file}.md`), `${folder} ${file}\n${NOTE}`),
      ),
    );
  }
  // Both timings of a pass stay together, so a spell in which the machine is slow weighs on both
  // sides of one ratio.
  const pairs: { readonly own: number; readonly sums: number }[] = [];
  for (let pass = 0; pass < RUNS; pass++) {
    const own = await timeOf(async () => {
      const { size } = await snapshotProjectFiles({ folderPath });
      // Without this check, a snapshot that missed files would pass for a fast one.
      if (size !== FOLDERS * FILES_A_FOLDER) throw new Error(`找到 ${size} 个文件`);
    });
    const sums = await timeOf(() =>
      run('sh', ['-c', 'find . -type f -print0 | xargs -0 sha256sum > /dev/null'], {
        cwd: folderPath,
      }),
    );
    pairs.push({ own, sums });
  }
  const figure = middleOf(pairs.map(({ own, sums }) => own / sums));
  return [{ name: '三万个文件的快照，相对于 sha256sum', figure, goal: 0.5 }];
}
