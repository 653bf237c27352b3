const refusals: ReadonlyMap<string, string> = new Map([
  ['ENOSPC', '磁盘空间不足。'],
  ['EDQUOT', '磁盘空间不足。'],
  ['EROFS', '磁盘是只读的。'],
  ['ENOSYS', '磁盘是只读的。'],
  ['EACCES', '文件是只读的、正被别的程序打开，或没有写入的权限。'],
  ['EPERM', '文件是只读的、正被别的程序打开，或没有写入的权限。'],
  ['EBUSY', '文件正被别的程序占用。'],
  ['ERR_FS_CP_EINVAL', '文件夹不能复制到它自己里面。'],
  ['EISDIR', '这个位置上现在是一个文件夹。'],
  ['ENOTDIR', '它所在的文件夹已经不在，那里现在是一个文件。'],
]);

/** The failure of a change, in the author's language where it was the disk that refused. */
export function explainRefusal(error: unknown): unknown {
  const reason = refusals.get((error as NodeJS.ErrnoException).code ?? '');
  return reason ? new Error(reason, { cause: error }) : error;
}

export const explained = <T>(change: Promise<T>): Promise<T> =>
  change.catch((error) => {
    throw explainRefusal(error);
  });

/** Whether nothing may be written there, which is no fault of what was tried. */
export const isReadOnly = ({ code = '' }: NodeJS.ErrnoException): boolean =>
  ['EROFS', 'EACCES', 'EPERM', 'ENOSYS', 'ENOTSUP'].includes(code);
