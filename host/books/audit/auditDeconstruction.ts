import { join } from 'node:path';
import type { AuditReport } from '../../../shared/records/deconstructionAudit';
import { isFolder } from '../../disk/existence';
import { resolveSkillRootById } from '../../skills/resolveSkills';
import { bookRootPath, isFolderName, isSafeBookName } from '../library';
import { latestVersionDir } from '../versionDirs';
import { auditVersionDir } from './auditVersionDir';

const TEMPLATE_SKILL = 'book-decon-dimension';

/** Checks the results of a run, or the newest ones. Whatever goes wrong, they can still be read. */
export async function auditDeconstruction(
  bookName: string,
  versionDir?: string,
): Promise<AuditReport | null> {
  if (!isSafeBookName(bookName)) return null;
  const bookRoot = bookRootPath(bookName);
  try {
    const name = versionDir || (await latestVersionDir(bookRoot));
    const skill = await resolveSkillRootById(TEMPLATE_SKILL);
    if (!isFolderName(name) || !skill) return null;
    const folders = [join(bookRoot, name), join(skill, 'templates')] as const;
    const areThere = (await Promise.all(folders.map(isFolder))).every(Boolean);
    return areThere ? await auditVersionDir(...folders) : null;
  } catch {
    return null;
  }
}
