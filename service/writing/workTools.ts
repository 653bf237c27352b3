import { randomUUID } from 'node:crypto';
import { textOf } from '../../shared/jsonValues';
import { messageOf } from '../../shared/messageOf';
import { readPage } from '../aiTools';
import { reportGoal } from './goals';
import type { Thought } from './thought';
import type { CloudConversation, CloudFile, CloudWork } from './works';

/** What each tool does, as its author reads it. */
export const INTENTS: Readonly<Record<string, string>> = {
  read_file: '读取文件',
  write_file: '写入文件',
  read_page: '读取网页',
  ask_author: '向你提问',
  report_goal: '汇报目标进度',
};

const isPlace = (path: string) => !/^\/|\\|(?:^|\/)\.\.?(?:\/|$)/.test(path);

/** Nobody reviews what is written here: an author who misses something asks for it. */
const KEPT_TEXTS = 5;

/** The last ones, and always the first: that may be the author's own, and 「最早那版」 means no other. */
const keptOf = (texts: readonly CloudFile[]): readonly CloudFile[] =>
  texts.length > KEPT_TEXTS ? [...texts.slice(0, KEPT_TEXTS - 1), ...texts.slice(-1)] : texts;

/** What stands in a file, and before that what stood there. */
function textsOfFile({ revision: { files, replaced = {} } }: CloudWork, path: string): CloudFile[] {
  if (!Object.hasOwn(files, path)) return [];
  const before = Object.hasOwn(replaced, path) ? replaced[path] : [];
  return [files[path] ?? [], before ?? []].flat();
}

function writeFile(work: CloudWork, path: string, content: string): void {
  const { files, changedAt, replaced } = work.revision;
  const texts = textsOfFile(work, path);
  // Whoever only says the same again gets no further.
  if (texts[0] === content) return;
  work.revision = {
    id: randomUUID(),
    files: { ...files, [path]: content },
    changedAt: { ...changedAt, [path]: new Date().toISOString() },
    replaced: { ...replaced, [path]: keptOf(texts) },
  };
}

function readFile(work: CloudWork, path: string, back: number): string {
  const texts = textsOfFile(work, path);
  const file = texts[back];
  if (file === undefined) {
    return texts.length > 0 ? `没有更早的内容，最早的是 ${texts.length - 1}。` : '没有这个文件。';
  }
  return typeof file === 'string' ? file : '这不是文本文件。';
}

/** Several at once, a line for each: every answer pays again for all that stands before it. */
function readFiles(work: CloudWork, lines: string, back: number): string {
  const paths = lines.split('\n').filter((line) => line.trim());
  return paths.length > 1
    ? paths.map((path) => `【${path}】\n${readFile(work, path.trim(), back)}`).join('\n\n')
    : readFile(work, lines, back);
}

/** Does what the model wants done, and answers what the model is told of it. */
export async function callTool(
  work: CloudWork,
  conversation: CloudConversation,
  { name, input }: Thought['calls'][number],
): Promise<string> {
  const path = textOf(input.path) ?? '';
  switch (name) {
    case 'read_file':
      return readFiles(work, path, Number(input.back) || 0);
    case 'write_file':
      // A call that a model has broken must not leave an empty chapter.
      if (!path || !isPlace(path) || typeof input.content !== 'string') return '做不到。';
      writeFile(work, path, input.content);
      return '写好了。';
    case 'read_page':
      return readPage(String(input.url)).then(({ markdown }) => markdown, messageOf);
    case 'report_goal':
      reportGoal(conversation, input);
      return '记下了。';
    default:
      return '没有这个工具。';
  }
}
