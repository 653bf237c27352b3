import { inBothWritings } from '../../shared/simplified';

export const NEW_CONVERSATION_TITLE = '新对话';

/** A conversation that still bears one of these gets its title from the first exchange. */
const PLACEHOLDERS = [NEW_CONVERSATION_TITLE, '默认对话'];

const SHORTEST = 4;
const LONGEST = 52;
const LONGEST_CHINESE = 22;
/** Of what stands further behind in a line, no title tells. */
const LONGEST_LINE = 1000;

/** Slash commands, a polite beginning and a request say nothing of what it is about. */
const LEAD_IN = [
  /^(\/((builtin|community|local|user)\/)?[^\s/]+(\s+|$))+/,
  /^(请|麻烦|帮我|请帮我|帮忙|我想|我希望|能不能|可不可以|辛苦)\s*/,
  /^[帮给为]?(我|这个项目)?(做|写|整理|生成|实现|分析|看看|处理)(一个|一下|下)?\s*/,
].map((pattern) => inBothWritings(pattern));

export const isPlaceholderTitle = (title: string): boolean => PLACEHOLDERS.includes(title.trim());

const cleanUp = (line: string): string =>
  line
    .replace(/```.*?```/g, ' ')
    .replace(/`([^`]+)`/g, '$1')
    .replace(/https?:\/\/\S+/g, ' ')
    .replace(/^#{1,6}\s*/, '')
    .replace(/^[-*]\s+/, '')
    .replace(/\[[^\]]*\]\([^)]*\)/g, ' ')
    .replace(/[《》“”"']/g, '')
    .replace(/\s+/g, ' ')
    .trim();

const withoutLeadIn = (line: string): string =>
  LEAD_IN.reduce((left, pattern) => left.replace(pattern, ''), line).trim();

function cut(line: string): string {
  const characters = [...line.replace(/[，。！？、；：,.!?;:]+$/, '').trim()];
  const isChinese = /[\u3400-\u9fff]/.test(line);
  return characters.slice(0, isChinese ? LONGEST_CHINESE : LONGEST).join('');
}

const firstUsefulLine = (text: string): string | undefined =>
  text
    .split(/\r?\n/)
    .map((line) => cut(withoutLeadIn(cleanUp(line.slice(0, LONGEST_LINE)))))
    .find((line) => line.length >= SHORTEST);

/** What a conversation is about, in the words of its first message or else of the reply. */
export const titleOfExchange = (instruction: string, reply: string): string =>
  firstUsefulLine(instruction) ?? firstUsefulLine(reply) ?? NEW_CONVERSATION_TITLE;
