import { novelDocuments, writeDocuments } from '../e2e/sampleWorks';
import {
  applyProjectSiteUpdateFromRun,
  rescanProjectDomain,
} from '../host/projects/archive/archive';
import { readProjectDomain } from '../host/projects/archive/archiveFile';
import { createProject } from '../host/projects/newProject';
import './home';
import type { Figure } from './index';
import { longestHold, medianOf, middleOf, timeOf } from './measure';

const CHAPTERS = 3000;
const RUNS = 9;

/** How long the end of a run waits for the archive of a long work. */
export async function archive(): Promise<readonly Figure[]> {
  const { id, folderPath } = await createProject({ name: '长篇' });
  await writeDocuments(folderPath, novelDocuments(CHAPTERS));

  const holds: number[] = [];
  const measure = (work: () => Promise<unknown>) =>
    medianOf(RUNS, async () => {
      let time = 0;
      const hold = await longestHold(async () => {
        time = await timeOf(work);
      });
      holds.push(hold);
      return time;
    });
  const rebuilt = await measure(() => rescanProjectDomain(id));
  const call = {
    edits: [{ path: `/archive/manuscript/chapterIndex[${CHAPTERS}]/status`, value: 'writing' }],
  };
  const updated = await measure(() => applyProjectSiteUpdateFromRun(id, '', [call]));
  const index = (await readProjectDomain(id)).domain?.archive.manuscript?.chapterIndex;
  if (index?.at(-1)?.status !== 'writing') throw new Error('档案没有跟上');

  return [
    { name: '三千章的档案重建', figure: rebuilt, goal: 400, unit: 'ms' },
    { name: '一轮结束时等待档案', figure: updated, goal: 400, unit: 'ms' },
    { name: '其间主机最久让窗口等待', figure: middleOf(holds), goal: 10, unit: 'ms' },
  ];
}
