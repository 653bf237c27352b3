import { existsSync, mkdtempSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { isRecord, parseJson } from '../../shared/jsonValues';

/** What the pages promise: so much of the last typing may go with a crash. */
export const LAST_WORDS_MS = 2000;
const LEFT_OVER_AFTER_MS = 120_000;
/** The agent writes the last one anew, from what it read a moment before; no other program does. */
export const ANEW = '正文/第四章.md';
export const SHARED = ['正文/第一章.md', '正文/第二章.md', '正文/第三章.md'];
export const CHAPTERS = [...SHARED, ANEW];

type Writer = '我' | '它' | '他';

interface Word {
  readonly text: string;
  readonly writer: Writer;
  readonly at: number;
  /** The chapter, or none for a message. */
  readonly path?: string;
}

/** Every word that must still be somewhere. */
export const words = new Set<Word>();
export const faults: string[] = [];
export const counts: Record<string, number> = {};
export const count = (what: string) => {
  counts[what] = (counts[what] ?? 0) + 1;
};

let lastNumber = 0;
export function newWord(writer: Writer, path?: string): Word {
  lastNumber += 1;
  return { text: `${writer}${lastNumber}。`, writer, path, at: Date.now() };
}

export const userData = mkdtempSync(join(tmpdir(), 'inkloom-storm-'));
const records = join(userData, '.quenda', 'projects');
/** Where the work of this storm lies. */
export let folder = '';
export const workIn = (place: string): void => {
  folder = place;
};

function filesIn(place: string): string[] {
  if (!existsSync(place)) return [];
  return readdirSync(place, { withFileTypes: true, recursive: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name));
}

export const chapter = (path: string) => {
  const file = join(folder, path);
  return existsSync(file) ? readFileSync(file, 'utf8') : '';
};

/** What the author said, where the line is whole. */
function messageOf(line: string): string {
  const message = parseJson(line);
  return isRecord(message) && message.role === 'user' ? String(message.content) : '';
}

/** Where a word may stand: in a chapter, a draft, the queue or a message that was sent. */
export function everything(): string {
  const kept = filesIn(records);
  const drafts = [...filesIn(folder), ...kept.filter((file) => file.includes('/drafts/'))];
  const messages = kept
    .filter((file) => file.includes('/conversations/') && file.endsWith('.jsonl'))
    .flatMap((file) => readFileSync(file, 'utf8').split('\n').map(messageOf));
  const queue = join(userData, 'conversation-message-queue.json');
  const texts = [...drafts, queue].filter(existsSync).map((file) => readFileSync(file, 'utf8'));
  return texts.concat(messages).join('\n');
}

/** Tells of words that are nowhere; a crash may take the last moments of typing. */
export function checkWords(moment: number, lastWords: number): void {
  const found = everything();
  for (const word of words) {
    if (found.includes(word.text)) continue;
    words.delete(word);
    const age = moment - word.at;
    if (word.writer === '我' && age < lastWords) count('last words');
    else
      faults.push(
        `${new Date(moment).toISOString()} ${word.text} in ${word.path ?? 'a message'} is gone, ${age} ms old`,
      );
  }
}

export function checkFiles(): void {
  for (const path of CHAPTERS) {
    const found: string[] = chapter(path).match(/[我它他]\d+。/g) ?? [];
    const twice = found.filter((text, index) => found.indexOf(text) !== index);
    if (twice.length > 0) faults.push(`${path} holds ${twice.join('')} twice`);
    const torn = chapter(path).replace(/[我它他]\d+。|\s|\\/g, '');
    if (torn) faults.push(`${path} holds a torn piece: ${torn.slice(0, 40)}`);
  }
  for (const file of [...filesIn(folder), ...filesIn(records)]) {
    const name = relative(userData, file);
    const isLeft = Date.now() - statSync(file).mtimeMs > LEFT_OVER_AFTER_MS;
    if (file.endsWith('.tmp') && isLeft) faults.push(`${name} was left over`);
    const isWhole = !file.endsWith('.json') || parseJson(readFileSync(file, 'utf8')) !== undefined;
    if (!isWhole) faults.push(`${name} is torn`);
  }
}

/** An order of the author's leaves only this text of a chapter. Noted first: the end may come between. */
export function settleFor(path: string, text: string): void {
  for (const word of words) if (word.path === path && !text.includes(word.text)) words.delete(word);
}
