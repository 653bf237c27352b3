import { lstat } from 'node:fs/promises';
import { basename, extname } from 'node:path';
import { messageOf } from '../../../shared/messageOf';
import type { UserSkillPreview } from '../../../shared/records/userSkill';
import { desktop } from '../../desktop/port';
import { isSkillText, type PackageKind, stageUserSkill } from './staging';

const isMac = process.platform === 'darwin';

async function kindOf(path: string): Promise<PackageKind> {
  const stats = await lstat(path);
  if (stats.isSymbolicLink()) throw new Error('不支持导入符号链接，请选择原始文件或文件夹。');
  if (stats.isDirectory()) return 'folder';
  if (stats.isFile() && isSkillText(path)) return 'file';
  if (stats.isFile() && extname(path).toLowerCase() === '.zip') return 'zip';
  throw new Error('请选择 SKILL.md、技能文件夹或 ZIP 压缩包。');
}

/** Lets the author pick a package, and shows what it holds; null when they pick none. */
export async function previewUserSkill(picker?: 'folder'): Promise<UserSkillPreview | null> {
  if (picker !== undefined && picker !== 'folder') throw new Error('文件选择方式无效。');
  const { canceled, filePaths } = await desktop.dialog.showOpenDialog({
    title: '导入技能',
    ...(picker === 'folder'
      ? { properties: ['openDirectory'] }
      : {
          properties: isMac ? ['openFile', 'openDirectory'] : ['openFile'],
          filters: [{ name: '技能文件', extensions: ['md', 'zip'] }],
        }),
  });
  const [path] = filePaths;
  if (canceled || !path) return null;
  try {
    return await stageUserSkill(path, await kindOf(path));
  } catch (error) {
    // The package that was picked before is still in sight.
    throw new Error(`${basename(path)}：${messageOf(error)}`, { cause: error });
  }
}
