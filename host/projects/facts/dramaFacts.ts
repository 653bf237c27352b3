import { countDrama } from '../../../lib/facts/dramaFacts';
import { beijingDateOf } from '../../../shared/calendar';
import type { ProjectFacts } from '../../../shared/records/facts';
import type { ProjectRecord } from '../../../shared/records/project';
import { scanProjectFiles } from '../archive/projectScan';
import { readDailySnapshot } from './dailySnapshot';
import { textsOf } from './folderScan';
import { listStateEntries, readRunLedger } from './runLedger';

export async function computeDramaFacts(project: ProjectRecord): Promise<ProjectFacts> {
  const now = new Date();
  const files = await scanProjectFiles(project.folderPath);
  const { days } = await readDailySnapshot(project.id);
  const ledger = await readRunLedger(await listStateEntries(project.id), beijingDateOf(now));
  return countDrama(
    {
      project,
      files: new Map(files.map(({ relPath, mtimeMs }) => [relPath, mtimeMs])),
      read: textsOf(project.folderPath),
      runCountsByDate: ledger.runCountsByDate,
      earlier: days.filter(({ changedFiles }) => changedFiles > 0).map(({ date }) => date),
    },
    now,
  );
}
