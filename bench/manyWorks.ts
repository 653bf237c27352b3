/*
 * Lays out on disk the data folder of an author with sixty works, so that a window can open on it
 * without anyone having to create them by hand. Each work gets a folder for its documents and
 * another for its state, with conversations built from generated turns; the last work also gets
 * the long manuscript and its people. A list of all works ties them together at the end. The
 * folder is made on the first request, shared by later callers in the same process and removed
 * when that process exits.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { writeDocuments } from '../e2e/sampleWorks';
import type { ConversationMessage, ConversationRecord } from '../shared/records/conversation';
import { layManuscript } from './longWork';

const WORKS = 60;
const CONVERSATIONS = 4;
const PEOPLE = 80;

/** Three thousand chapters, 14 MB, with eighty people. */
export const LONG_WORK = { id: 'long', name: '长河三千章' };
/** Its first conversation, with a thousand messages. */
export const LONG_CONVERSATION = { id: 'thousand', title: '一千条消息' };
/** The work that was written on last: the window opens with it. */
export const FIRST_WORK = { id: 'work-1', name: '第1部作品' };

const nameOfWork = (work: number) => `第${work}部作品`;

const ANSWER = [
  '改好了。闻苇不再解释规矩，只把灯提高一寸，等他自己开口。船资从“十文钱”变成“一句没说完的话”。',
  '- 第一幕：渡口起雾，**旧船**靠岸。\n- 第二幕：客人问价，无人应声。\n- 第三幕：伞柄上刻着她的名字。',
  '结尾船上只剩一把伞，正好递给下一夜。全章比上一稿少了四十一个字，节奏更紧。',
].join('\n\n');

/** What a tool has read. */
const CHAPTER = ANSWER.repeat(7);

const momentBefore = (minutes: number) => new Date(Date.now() - minutes * 60_000).toISOString();

/** What a turn leaves behind: the author's words, and a reply with the steps that led to it. */
function turn(index: number): readonly ConversationMessage[] {
  // Later turns are newer: turn 0 lies 1000 minutes back and turn 499 lies 501. The index has to
  // stay below 1000 for the moments to lie in the past.
  const createdAt = momentBefore(1000 - index);
  const runId = `run-${index}`;
  // The remainder keeps the path within the hundred chapters of the first volume: index 99 gives
  // chapter 100, index 100 gives chapter 1 again.
  const path = `正文/第1卷/第${(index % 100) + 1}章.md`;
  // The call and its result share `toolCallId`, which pairs them. The result sets its own `id`
  // after the spread; before it, the spread would overwrite it and both would have the same one.
  const step = { id: `step-${index}`, toolCallId: `call-${index}`, toolName: 'exec_command' };
  const items = [
    { id: `thought-${index}`, kind: 'thinking', text: '规矩一旦讲出口就轻了，该由他自己来问。' },
    { ...step, kind: 'tool-call', status: 'success', input: `sed -n 1,200p ${path}` },
    { ...step, id: `result-${index}`, kind: 'tool-result', status: 'success', output: CHAPTER },
  ] as const;
  return [
    {
      type: 'message',
      id: `question-${index}`,
      role: 'user',
      createdAt,
      content: `把第${index + 1}章再压一遍，别让闻苇解释规矩。`,
      runId,
    },
    {
      type: 'message',
      id: `answer-${index}`,
      role: 'assistant',
      createdAt,
      content: ANSWER,
      runId,
      events: [
        { type: 'model-trace', at: createdAt, items },
        { type: 'completed', at: createdAt, summary: '已完成' },
      ],
    },
  ];
}

/**
 * Every value ends with a line break, the last one included, and JSON escapes breaks inside the
 * texts, so one line is one message.
 */
const jsonLines = (values: readonly unknown[]) =>
  values.map((value) => `${JSON.stringify(value)}\n`).join('');

interface Work {
  readonly id: string;
  readonly name: string;
  /** How many minutes ago it was written on. */
  readonly age: number;
  readonly conversations: readonly {
    readonly id: string;
    readonly title: string;
    readonly turns: number;
  }[];
}

/** A work as the host would have left it. */
export async function layWork(home: string, { id, name, age, conversations }: Work) {
  const folderPath = join(home, 'quenda-workspace', 'projects', id);
  const stateRoot = join(home, '.quenda', 'projects', id);
  // This also makes the state folder itself, which the files written below need.
  await mkdir(join(stateRoot, 'conversations'), { recursive: true });
  await writeDocuments(folderPath, { 'README.md': `# ${name}\n` });

  const updatedAt = momentBefore(age);
  const project = { id, name, description: '', createdAt: updatedAt, updatedAt, scene: 'novel' };
  await writeFile(join(stateRoot, 'project.json'), JSON.stringify(project));
  // The place is added to the age, so the first conversation is the newest: a work of age 200 has
  // conversations from 200, 201, 202 and 203 minutes ago.
  const records = conversations.map(
    ({ id: conversationId, title }, place): ConversationRecord => ({
      id: conversationId,
      projectId: id,
      title,
      createdAt: updatedAt,
      updatedAt: momentBefore(age + place),
      status: 'idle',
    }),
  );
  const folder = join(stateRoot, 'conversations');
  await writeFile(join(folder, 'index.json'), JSON.stringify(records));
  for (const { id: conversationId, turns } of conversations) {
    // A turn yields two messages, so 500 turns make the thousand. Numbering starts at 0 in each
    // conversation, which makes the ids unique within one conversation only.
    const messages = Array.from({ length: turns }, (_, index) => turn(index)).flat();
    await writeFile(join(folder, `${conversationId}.jsonl`), jsonLines(messages));
  }
  return { id, folderPath, stateRoot };
}

/**
 * Ages run from 100 minutes for work 1 to 5900 for work 59, which makes work 1 the latest.
 */
const usualWork = (work: number): Work => ({
  id: `work-${work}`,
  name: nameOfWork(work),
  age: work * 100,
  conversations: Array.from({ length: CONVERSATIONS }, (_, index) => ({
    id: `talk-${index + 1}`,
    title: `第${index + 1}次商量 ${nameOfWork(work)}`,
    turns: 6,
  })),
});

/**
 * At 6000 minutes it is older than all the usual works and does not take the first place from work
 * 1.
 */
const longWork: Work = {
  ...LONG_WORK,
  age: WORKS * 100,
  conversations: [{ ...LONG_CONVERSATION, turns: 500 }],
};

const people = Object.fromEntries(
  Array.from({ length: PEOPLE }, (_, index) => [
    `人物库/渡客${index + 1}.md`,
    `# 渡客${index + 1}\n\n- **身份**：第${index + 1}夜的客人\n- **动机**：找回留在河里的东西\n`,
  ]),
);

export async function layWorks(home: string): Promise<string> {
  const entries = [];
  // The loop stops at 59, and the long work is the sixtieth.
  for (let work = 1; work < WORKS; work++) entries.push(await layWork(home, usualWork(work)));
  const long = await layWork(home, longWork);
  // Nineteen lines of about 250 bytes in 3000 chapters come to some 14 MB.
  await layManuscript(long.folderPath, 19);
  await writeDocuments(long.folderPath, people);
  // `layWork` has already made the `.quenda` folder on its way to the state folders. The list
  // keeps the order of laying, with the long work last.
  await writeFile(join(home, '.quenda', 'projects.json'), JSON.stringify([...entries, long]));
  return home;
}

let laid: Promise<string> | undefined;

/**
 * The data of an author with sixty works, for windows that start with it as their `userData`. All
 * measurements share it, one window at a time.
 */
export function manyWorks(): Promise<string> {
  // Nothing is awaited between this check and the assignment, so callers that come at the same
  // time get the same promise. If the laying fails, they all get that failure too.
  if (!laid) {
    const home = mkdtempSync(join(tmpdir(), 'inkloom-bench-works-'));
    // Only synchronous work is finished in an exit handler, hence `rmSync`.
    process.once('exit', () => rmSync(home, { recursive: true, force: true, maxRetries: 10 }));
    laid = layWorks(home);
  }
  return laid;
}
