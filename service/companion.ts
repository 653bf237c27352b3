import { Hono } from 'hono';
import { textOf } from '../shared/jsonValues';
import type {
  CompanionBootstrap,
  CompanionReply,
  CompanionSticker,
} from '../shared/records/companion';
import { askLanguageModel, type LanguageModel } from './languageModel';
import { refuse } from './refusal';
import { readRecord } from './requestRecord';
import { requireSession, type SignedIn } from './sessions';
import type { Account, Store } from './store';

const NAME = '漾漾';
const DAILY_CAP = 20;
const MAX_TEXT = 500;
const KEPT_MESSAGES = 60;
const REMEMBERED_MESSAGES = 12;
const MAX_BUBBLES = 3;

type Message = NonNullable<CompanionBootstrap['messages']>[number];
type Reply = Pick<CompanionReply, 'bubbles' | 'sticker' | 'fallback' | 'fallbackReason'>;

/** The chat with the pet, as an account keeps it. */
export interface CompanionChat {
  readonly messages: readonly Message[];
  readonly day: string;
  readonly count: number;
}

const VOICE = `你叫${NAME}，是一滴蓝墨水，住在一位网文作者的桌面上，陪他写作。你说话短，像朋友发消息：一到三条，每条一行，不超过四十个字。不说教，不列清单，不夸大，不替他写正文。他卡住时，先接住情绪，再给一件五分钟内能做的小事。最后可以另起一行写一个表情名，只能是 [comfort]、[tease]、[speechless]、[cheer]、[sleepy]、[hello] 之一，不合适就不写。`;

const FALLBACKS: readonly Reply[] = [
  { bubbles: ['我在。', '先别想整章，写下一个动作就好。'], sticker: 'comfort' },
  { bubbles: ['卡住的那一句先空着。', '后面想得起来的，先写后面。'] },
  { bubbles: ['去倒杯水。', '回来把刚才那段念一遍，念着拗口的地方就是要改的地方。'] },
  { bubbles: ['今天写到三百字也算数。'], sticker: 'cheer' },
];

const STICKER = /^\[(comfort|tease|speechless|cheer|sleepy|hello)\]$/;

function readReply(text: string): Reply | undefined {
  const lines = text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);
  const sticker = lines.map((line) => STICKER.exec(line)?.[1]).find(Boolean);
  const bubbles = lines.filter((line) => !STICKER.test(line)).slice(0, MAX_BUBBLES);
  if (bubbles.length === 0) return undefined;
  return { bubbles, ...(sticker && { sticker: sticker as CompanionSticker }) };
}

const fallbackFor = (count: number, fallbackReason: string): Reply => ({
  ...(FALLBACKS[count % FALLBACKS.length] as Reply),
  fallback: true,
  fallbackReason,
});

async function answer(
  model: LanguageModel | undefined,
  { messages, count }: CompanionChat,
  signal: AbortSignal,
): Promise<Reply> {
  if (!model) return fallbackFor(count, 'no_model');
  const history = messages
    .slice(-REMEMBERED_MESSAGES)
    .map(({ role, bubbles }) => ({ role, content: bubbles.join('\n') }));
  const request = { messages: [{ role: 'system', content: VOICE }, ...history], stream: false };
  const found: { choices?: { message?: { content?: unknown } }[] } = await askLanguageModel(
    model,
    request,
    signal,
  );
  const text = textOf(found.choices?.[0]?.message?.content) ?? '';
  return readReply(text) ?? fallbackFor(count, 'empty_reply');
}

const chatOf = ({ companion }: Account): CompanionChat => {
  const day = new Date().toDateString();
  const { messages = [], count = 0 } = companion ?? {};
  return { messages, day, count: companion?.day === day ? count : 0 };
};

const countsOf = ({ count }: CompanionChat) => ({
  dailyMessageCount: count,
  dailyMessageCap: DAILY_CAP,
});

const say = (role: Message['role'], { bubbles, sticker }: Reply): Message => ({
  role,
  bubbles,
  ...(sticker && { sticker }),
  at: new Date().toISOString(),
});

/** The short chat with the pet. Nothing of the author's works comes here. */
export const companionRoutes = (store: Store, model: LanguageModel | undefined) =>
  new Hono<SignedIn>()
    .use(requireSession(store))
    .post('/bootstrap', (c) => {
      const chat = chatOf(c.var.account);
      return c.json({ persona: { name: NAME }, messages: chat.messages, ...countsOf(chat) });
    })
    .post('/chat', async (c) => {
      const { account } = c.var;
      const text = textOf((await readRecord(c)).text)
        ?.trim()
        .slice(0, MAX_TEXT);
      if (!text) throw refuse(422, '还没有写要说的话。');
      const before = chatOf(account);
      if (before.count >= DAILY_CAP) throw refuse(429, '今天先聊到这，明天再来。（daily_limit）');
      const asked: CompanionChat = {
        ...before,
        count: before.count + 1,
        messages: [...before.messages, say('user', { bubbles: [text] })],
      };
      const reply = await answer(model, asked, c.req.raw.signal);
      account.companion = {
        ...asked,
        messages: [...asked.messages, say('assistant', reply)].slice(-KEPT_MESSAGES),
      };
      store.save();
      return c.json({ ...reply, ...countsOf(asked) });
    });
