import type { SkillPackageInspection } from '../../../shared/records/userSkill';
import { judgePackage, type PackageReading, readSkillPackage } from './inspectPackage';
import { walkPackage } from './packageContent';

interface LastReading {
  readonly look: string;
  readonly reading: Promise<PackageReading>;
}

const lastReadings = new Map<string, LastReading>();

/** Names, sizes and times of all files. */
async function lookOf(folder: string): Promise<string> {
  const files: unknown[] = [];
  for await (const file of walkPackage(folder)) files.push(file);
  return JSON.stringify(files);
}

/** The inspection of an installed package. Its files are read again only when they look changed. */
export async function inspectInstalled(folder: string): Promise<SkillPackageInspection> {
  const look = await lookOf(folder);
  const last = lastReadings.get(folder);
  if (last?.look === look) return judgePackage(await last.reading);
  // Kept while it goes on: those who ask meanwhile, as several pages do at first, wait for the same.
  const reading = readSkillPackage(folder);
  lastReadings.set(folder, { look, reading });
  // A disk that failed for a moment says nothing of the package.
  reading.catch(() => lastReadings.delete(folder));
  return judgePackage(await reading);
}

/** Forgets all packages but these. */
export function keepReadingsOf(folders: readonly string[]): void {
  for (const folder of lastReadings.keys()) {
    if (!folders.includes(folder)) lastReadings.delete(folder);
  }
}
