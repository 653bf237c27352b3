import { messageOf } from '../../shared/messageOf';
import { explainRefusal } from '../disk/refusals';

const NETWORK = '连接不上更新服务器，请检查网络后重试。';

const reasons: readonly (readonly [RegExp, string])[] = [
  [/CHECKSUM_MISMATCH/, '下载的更新文件不完整或被改动过，已经丢弃，请重试。'],
  [/INVALID_SIGNATURE/, '更新文件的签名不对，已经丢弃。'],
  [/code signature/i, '程序没有有效的签名，macOS 不允许它自动更新。请下载新版本，重新安装。'],
  [
    /read-only volume/i,
    '程序是从下载的文件里直接打开的，macOS 不允许它更新。请退出程序，把它拖进「应用程序」文件夹，再从那里打开。',
  ],
  [/CHANNEL_FILE_NOT_FOUND|HTTP_ERROR_4/, '更新服务器上没有找到新版本的文件，请稍后重试。'],
  [/HTTP_ERROR_5|^E(CONN|NOTFOUND|AI_|TIMEDOUT|PIPE|HOST|NET)|net::ERR_|socket|timed out/, NETWORK],
];

/** The updater speaks English, and at length: its own words stand in the log. */
export function explainUpdateFailure(error: unknown): string {
  const refusal = explainRefusal(error);
  if (refusal !== error) return messageOf(refusal);
  const { code = '' } = error as NodeJS.ErrnoException;
  const found = reasons.find(([mark]) => mark.test(code) || mark.test(messageOf(error)));
  return found?.[1] ?? '更新没有成功，请稍后重试。';
}
