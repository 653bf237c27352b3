import { randomUUID } from 'node:crypto';
import { messageOf } from '../../shared/messageOf';
import { makeFolder } from '../disk/makeFolder';
import { replaceFile } from '../disk/replaceFile';

const NO_PERMISSION =
  '应用没有写入该目录的权限（常见原因：杀毒/安全软件拦截、目录被设为只读、应用以受限权限启动）。请确认该目录可写，或在系统里换一个可写的用户数据目录后重试。';

const ADVICE: Readonly<Record<string, string>> = {
  EPERM: NO_PERMISSION,
  EACCES: NO_PERMISSION,
  ENOSPC: '磁盘空间不足，请清理磁盘后重试。',
  EROFS: '目标磁盘是只读的，请把用户数据目录放到可写的磁盘上。',
  ENOENT: '上级目录不存在，应用无法创建它。',
};
const OTHER_ADVICE = '请确认该目录可写（权限、安全软件拦截、磁盘状态）后重试。';

/** Pages tell a full or locked disk from a bad book by the system's own words at the end. */
export function describeLibraryWriteFailure(error: unknown, target: string, action: string): Error {
  const advice = ADVICE[(error as NodeJS.ErrnoException | undefined)?.code ?? ''] ?? OTHER_ADVICE;
  const text = `${action}失败：无法写入 ${target}。${advice} 原始错误：${messageOf(error)}`;
  return new Error(text, { cause: error });
}

const explained = (work: Promise<unknown>, target: string, action: string): Promise<void> =>
  work.then(
    () => {},
    (error) => {
      throw describeLibraryWriteFailure(error, target, action);
    },
  );

export const ensureLibraryDirectory = (folder: string, action: string): Promise<void> =>
  explained(makeFolder(folder), folder, action);

export const writeLibraryFile = (path: string, text: string, action: string): Promise<void> =>
  explained(replaceFile(path, text, { temporary: `${path}.${randomUUID()}.tmp` }), path, action);

/** Records of the library end with a line break, for whoever reads them with other tools. */
export const toDocument = (value: unknown): string => `${JSON.stringify(value, null, 2)}\n`;
