import { messageOf } from '../../shared/messageOf';
import { stripIpcErrorPrefixes } from '../../shared/runFailure';

/** What the host refuses in words that others read too, and an author meets with ordinary files. */
const refusals: readonly (readonly [begin: string, inChinese: string])[] = [
  [
    'File is too large to open in the editor',
    '文件超过 1 MB，不能在这里打开。请点「本地文件夹」，用其他程序查看',
  ],
  ['File is too large to verify', '文件已超过 1 MB，无法确认有没有被修改，已跳过。'],
  ['File is not text', '文件已被改成别的编码或格式，已跳过。'],
  ['Path is not a file', '这个位置上现在是一个文件夹，已跳过。'],
  ['Image is too large to preview', '图片太大，不能在这里预览'],
  ['Image not found', '找不到图片，它可能已被移走或删除'],
];

function inChinese(text: string): string {
  const [begin, chinese] = refusals.find(([start]) => text.startsWith(start)) ?? [];
  return begin === undefined ? text : `${chinese}${text.slice(begin.length).replace(': ', '：')}`;
}

/** What went wrong, in the words of whoever refused, without the marks of the way it came. */
export const errorText = (error: unknown, fallback = ''): string =>
  inChinese(stripIpcErrorPrefixes(messageOf(error))) || fallback;

/** Ready to have another sentence behind it. */
export const asSentence = (text: string): string => (/[。！？]$/.test(text) ? text : `${text}。`);
