import { messageOf } from '../../shared/messageOf';
import type { CompanionSticker } from '../../shared/records/companion';

/** Until the service names the companion. */
export const FALLBACK_NAME = '漾漾';
export const SIGN_IN_FIRST = '请先在主窗口登录，再回来找我。';
export const NOT_CONNECTED = '陪聊还没连上，稍后再试。';

const STICKERS: Readonly<Record<CompanionSticker, string>> = {
  comfort: '🫶',
  tease: '😏',
  speechless: '…',
  cheer: '✨',
  sleepy: '😴',
  hello: '👋',
};

export const stickerOf = (tag: CompanionSticker): string => STICKERS[tag] ?? STICKERS.cheer;

/** The first that fits holds: a page that has to be opened again also speaks of a time-out. */
const FAILURES: readonly (readonly [RegExp, string])[] = [
  [/请先登录|401/, SIGN_IN_FIRST],
  [/工作台尚未就绪|重新打开工作台/, '主窗口还没准备好，先打开客户端登录一下。'],
  [/今天先聊到这|daily_limit|429/, '今天聊得有点多，明天再来。'],
  [/超时|timeout/, '我刚刚想太久了，再发一次？'],
];

export function companionErrorText(error: unknown): string {
  const message = messageOf(error);
  return FAILURES.find(([pattern]) => pattern.test(message))?.[1] ?? '我刚刚走神了，再说一遍？';
}
