import { randomUUID } from 'node:crypto';
import {
  appendFile,
  mkdir,
  readdir,
  readFile,
  rename,
  rm,
  utimes,
  writeFile,
} from 'node:fs/promises';
import { join } from 'node:path';
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { JsonRecord } from '../../../shared/jsonValues';
import type { ProjectFileChange } from '../../../shared/records/file';
import type { ProjectRecord } from '../../../shared/records/project';
import * as documents from '../../disk/replaceDocument';
import { digestBytes } from '../../disk/threads/digests';
import { appendConversationMessage, createConversation } from '../../projects/conversations';
import { draftHandlers } from '../../projects/drafts';
import { createProject } from '../../projects/newProject';
import { appendRunEvent, filesBefore, runDir } from '../../projects/runRecords';
import type { ReasoningHooks } from '../../relay/localAiBridge';
import { type FollowedFiles, followProjectFiles } from '../../workspace/fileChanges';
import { keepTexts, readKeptTexts } from '../../workspace/keptTexts';
import { readProjectFile, writeProjectFile } from '../../workspace/projectFiles';
import { applyProjectFileChanges, revertProjectFileChanges } from '../../workspace/revertChanges';
import { beginRootRunWindow, endRootRunWindow } from '../../workspace/runWindows';
import { snapshotProjectFiles } from '../../workspace/snapshots';
import { changeSteps } from '../../workspace/whoWrote';
import { registerRun } from '../activeRuns';
import type { ThreadItem } from '../codex/codexProgram';
import { createAgentRun } from './agentRun';
import { changesOfKilledRun, findChanges } from './runChanges';
import { createTurnReport } from './turnReport';

let project: ProjectRecord;
beforeAll(async () => {
  project = await createProject({ name: '雾渡' });
});
beforeEach(() => {
  opening = '';
});

const PATH = 'EP1.md';
const chapter = () => join(project.folderPath, PATH);
/** What stands there before the words that are written. */
let opening = '';
const read = async () => (await readFile(chapter(), 'utf8')).slice(opening.length);
const LENGTHS = [
  ['chapter', ''],
  ['novel', '长'.repeat(100_000)],
] as const;

function begin(parentRunId?: string) {
  const active = registerRun({ runId: randomUUID(), projectId: project.id, parentRunId });
  const branch = parentRunId && { parentRunId, parentConversationId: '', title: '', purpose: '' };
  const facts = {
    sentAt: null,
    project,
    conversationId: 'c',
    input: {} as never,
    active,
  };
  const run = createAgentRun(branch ? { ...facts, branch } : facts, undefined);
  if (!branch) beginRootRunWindow(project.id, run.id);
  return run;
}
type Run = ReturnType<typeof begin>;

/** One turn of the agent program, with the ears that the relay has for its model. */
async function openTurn(run: Run, isHeard = true) {
  const report = createTurnReport(run, randomUUID());
  let hooks: ReasoningHooks | undefined;
  report.followModel((given) => {
    hooks = given;
    return isHeard;
  });
  return { ...report, ...hooks };
}

type Happens = () => Promise<unknown>;

/** One step, as the relay and the program tell of it: a command, or else a patch of these files. */
async function takeStep(
  run: Run,
  step: string | readonly string[],
  happens: Happens,
  later?: Happens,
): Promise<void> {
  const { onEvent, onAsked, onCalls, end } = await openTurn(run);
  const [call, item] =
    typeof step === 'string'
      ? [
          { name: 'exec_command', arguments: JSON.stringify({ cmd: step }) },
          { type: 'command_execution', command: step, aggregated_output: '' },
        ]
      : [
          { name: 'apply_patch', input: step.map((path) => `*** Update File: ${path}\n`).join('') },
          {
            type: 'file_change',
            changes: step.map((path) => ({ path: join(project.folderPath, path), kind: 'update' })),
          },
        ];
  const tell = (type: 'item.started' | 'item.completed') =>
    onEvent({ type, item: { id: '0', ...item } as ThreadItem });
  await onAsked?.();
  await onCalls?.([call]);
  await tell('item.started');
  await happens();
  await onAsked?.();
  await later?.();
  // A moment late, or at the end of what went on in the background.
  await tell('item.completed');
  await end();
}

/** By a step that says which file it writes. */
const patch = (run: Run, text: string, write = () => appendFile(chapter(), text)) =>
  takeStep(run, [PATH], write);

/** What happens while a command is at work, which does not say whether it writes. */
const duringCommand = (run: Run, happens: Happens, later?: Happens) =>
  takeStep(run, 'x', happens, later);

/** What happens while the agent waits for somebody to whom it has turned. */
async function duringWait(run: Run, happens: Happens): Promise<void> {
  const { onAsked, end } = await openTurn(run);
  await onAsked?.();
  await happens();
  await onAsked?.();
  await end();
}

/** The files from the moment on in which a run begins its work. */
const follow = (run: Run) => followProjectFiles(project, filesBefore(project, run.id), run.id);

/** Each adds a word to one chapter: two runs, 甲 and 乙, the author, and another program. */
const writers = {
  甲: ({ own }: Runs) => patch(own, '甲'),
  '甲 by a command': ({ own }: Runs) => duringCommand(own, () => appendFile(chapter(), '甲')),
  'a helper of 甲': ({ own }: Runs) => patch(begin(own.id), '甲'),
  'a helper of 甲 by a command': ({ own }: Runs) =>
    duringCommand(begin(own.id), () => appendFile(chapter(), '甲')),
  '甲 in the background': ({ own }: Runs) =>
    duringCommand(
      own,
      async () => {},
      () => appendFile(chapter(), '甲'),
    ),
  'what a command of 甲 began': async ({ own }: Runs) => {
    await takeStep(own, 'setsid -f x', async () => {});
    await appendFile(chapter(), '甲');
  },
  '甲 without a word of it': async ({ own }: Runs) => {
    const { end } = await openTurn(own, false);
    await appendFile(chapter(), '甲');
    await end();
  },
  'another program while 甲 makes ready': async ({ own }: Runs) => {
    const { end } = await openTurn(own);
    await appendFile(chapter(), '外');
    await end();
  },
  'another program while 甲 asks its author': ({ own }: Runs) =>
    duringWait(own, () => appendFile(chapter(), '外')),
  'another program while 甲 reads': ({ own }: Runs) =>
    takeStep(own, `cat ${PATH} | head -n 20`, () => appendFile(chapter(), '外')),
  'another program while 甲 patches another file': ({ own }: Runs) =>
    takeStep(own, ['第2章.md'], () => appendFile(chapter(), '外')),
  'another program once a helper of 甲 has written': ({ own }: Runs) =>
    duringWait(own, async () => {
      await patch(begin(own.id), '甲');
      await appendFile(chapter(), '外');
    }),
  乙: ({ other }: Runs) => patch(other(), '乙'),
  '乙 by a command': ({ other }: Runs) => duringCommand(other(), () => appendFile(chapter(), '乙')),
  '甲 while 乙 only looks': ({ own, other }: Runs) =>
    duringCommand(other(), () => patch(own, '甲')),
  'the author': async () => writeProjectFile(project.id, PATH, `${opening}${await read()}我`),
  'another program': () => appendFile(chapter(), '外'),
};
interface Runs {
  readonly own: Run;
  /** Begins with its first word. */
  readonly other: () => Run;
}
type Writer = keyof typeof writers;

// What the reply of 甲 says of the chapter, and what stands in it once that is taken back alone.
test.each<[before: Writer[], meanwhile: Writer[], told: string, left: string]>([
  [[], ['甲 by a command'], 'its own', '雾'],
  [[], ['甲', '乙 by a command'], 'its own, and another’s', '雾甲乙'],
  [[], ['甲 while 乙 only looks'], 'its own', '雾'],
  [[], ['a helper of 甲', '乙 by a command'], 'its own, and another’s', '雾甲乙'],
  [[], ['甲 by a command', '乙 by a command'], 'unconfirmed, and another’s', '雾甲乙'],
  [[], ['乙 by a command', '甲 by a command'], 'unconfirmed, and another’s', '雾乙'],
  [[], ['乙', 'another program', '甲 by a command'], 'unconfirmed, and another’s', '雾乙外'],
  [[], ['甲', '乙'], 'its own, and another’s', '雾甲乙'],
  [[], ['甲 by a command', '乙'], 'unconfirmed, and another’s', '雾甲乙'],
  [[], ['乙', '甲'], 'its own, and another’s', '雾乙'],
  [['乙'], ['甲'], 'its own', '雾乙'],
  [[], ['a helper of 甲 by a command'], 'its own', '雾'],
  [[], ['another program'], 'unconfirmed', '雾'],
  [[], ['乙 by a command', 'another program'], 'unconfirmed, and another’s', '雾'],
  [[], ['甲 in the background'], 'its own', '雾'],
  [[], ['what a command of 甲 began'], 'its own', '雾'],
  [[], ['甲 without a word of it'], 'its own', '雾'],
  [[], ['another program while 甲 makes ready'], 'unconfirmed', '雾'],
  [[], ['another program while 甲 asks its author'], 'unconfirmed', '雾'],
  [[], ['another program while 甲 reads'], 'unconfirmed', '雾'],
  [[], ['甲', 'another program while 甲 reads'], 'its own', '雾甲外'],
  [[], ['another program while 甲 patches another file'], 'unconfirmed', '雾'],
  [[], ['another program once a helper of 甲 has written'], 'its own', '雾甲外'],
  [[], ['another program', '甲'], 'its own', '雾外'],
  [[], ['another program', '甲 by a command'], 'its own', '雾外'],
  [[], ['甲', 'another program'], 'its own', '雾甲外'],
  [[], ['乙', 'another program', '甲'], 'its own, and another’s', '雾乙外'],
  [[], ['another program', 'the author', '甲'], 'its own', '雾外我'],
  [[], ['the author', '甲'], 'its own', '雾我'],
  [[], ['甲', 'the author'], 'its own', '雾甲我'],
  [[], ['the author'], 'nothing', '雾我'],
])('after %j, and %j meanwhile, the chapter is %s', async (before, meanwhile, told, left) => {
  await writeFile(chapter(), '雾');
  let second: Run | undefined;
  const other = () => (second ??= begin());
  for (const writer of before) await writers[writer]({ own: undefined as never, other });
  const own = begin();
  const files = await follow(own);
  for (const writer of meanwhile) await writers[writer]({ own, other });
  if (second) endRootRunWindow(second.id);

  const { changes, unattributedChanges } = await findChanges(own, files);
  await files.end();
  endRootRunWindow(own.id);
  const found = [...changes, ...unattributedChanges];
  const whose = changes.length > 0 ? 'its own' : found.length > 0 ? 'unconfirmed' : 'nothing';
  expect(whose + (found.at(-1)?.hasOtherWriter ? ', and another’s' : '')).toBe(told);
  await revertProjectFileChanges(project.id, found);
  expect(await read()).toBe(left);
});

test.each<[Writer, true | undefined]>([
  ['甲', undefined],
  ['甲 by a command', true],
  ['甲 in the background', true],
  ['what a command of 甲 began', true],
])(
  'after the work of %s, its author is told that others may have written: %s',
  async (writer, isTold) => {
    await writeFile(chapter(), '雾');
    const own = begin();
    const files = await follow(own);
    await writers[writer]({ own, other: begin });
    const { changes } = await findChanges(own, files);
    await files.end();
    endRootRunWindow(own.id);
    expect(changes).toMatchObject([{ path: PATH }]);
    expect(changes[0]?.isBesideCommand).toBe(isTold);
  },
);

test.each(LENGTHS)('in any history of a %s an undo takes a run’s last words', async (_of, text) => {
  opening = text;
  let seed = 7;
  const pick = (of: readonly Writer[]) => {
    seed = (seed * 48_271) % 2_147_483_647;
    return of[seed % of.length] ?? 'the author';
  };
  for (let round = 0; round < 12; round++) {
    await writeFile(chapter(), `${opening}雾`);
    const own = begin();
    let second: Run | undefined;
    const other = () => (second ??= begin());
    const files = await follow(own);
    const story: Writer[] = ['甲'];
    await writers.甲({ own, other });
    while (story.length < 6) {
      const writer = pick(['甲', '甲 by a command', '乙', 'the author', 'another program']);
      story.push(writer);
      await writers[writer]({ own, other });
    }
    if (second) endRootRunWindow(second.id);
    const { changes } = await findChanges(own, files);
    await files.end();
    endRootRunWindow(own.id);
    expect(changes.every(({ diff }) => diff?.includes('甲'))).toBe(true);
    const done = await read();
    await revertProjectFileChanges(project.id, changes);
    expect(await read(), story.join(', ')).toBe(done.replace(/甲+$/, ''));
    await applyProjectFileChanges(project.id, changes);
    expect(await read(), story.join(', ')).toBe(done);
  }
});

test.each(LENGTHS)('of two replies in turns in a %s each goes back', async (_of, text) => {
  opening = text;
  await writeFile(chapter(), opening + ['雾', '渡', '灯', '船', '桥'].join('\n\n'));
  const runs = [begin(), begin()];
  const files = await Promise.all(runs.map(follow));
  const replace = async (from: string, to: string) =>
    writeFile(chapter(), opening + (await read()).replace(from, to));
  for (const [index, word] of ['雾', '渡', '灯', '船', '桥'].entries()) {
    const run = runs[index % 3];
    if (run) await patch(run, '', () => replace(word, `${word}${index % 3 ? '乙' : '甲'}`));
    else await replace(word, `${word}外`);
  }
  const done = await read();
  expect(done.split('\n\n')).toEqual(['雾甲', '渡乙', '灯外', '船甲', '桥乙']);
  const [first, second] = await Promise.all(
    runs.map(async (run, index) => (await findChanges(run, files[index] as FollowedFiles)).changes),
  );
  for (const followed of files) await followed.end();
  for (const run of runs) endRootRunWindow(run.id);

  const { changeIds } = await revertProjectFileChanges(project.id, second ?? []);
  expect((await read()).split('\n\n')).toEqual(['雾甲', '渡', '灯外', '船甲', '桥']);
  expect(changeIds.toSorted()).toEqual(second?.map(({ id }) => id).sort());
  await applyProjectFileChanges(project.id, second ?? []);
  expect(await read()).toBe(done);
  // The other has written there since.
  expect((await revertProjectFileChanges(project.id, first ?? [])).changeIds).toEqual([]);
  expect(await read()).toBe(done);
});

test.each([
  ['between two steps', 'stays', '雾外'],
  ['beside a command, which may have written it,', 'goes', '雾'],
])('what another computer wrote yesterday and sends %s %s with an undo', async (when, _, left) => {
  await writeFile(chapter(), '雾');
  const run = begin();
  const files = await follow(run);
  const synchronise = async () => {
    await appendFile(chapter(), '外');
    const yesterday = Date.now() / 1000 - 86_400;
    await utimes(chapter(), yesterday, yesterday);
  };

  if (when === 'between two steps') await synchronise();
  await duringCommand(run, async () => {
    if (when !== 'between two steps') await synchronise();
  });

  const { changes } = await findChanges(run, files);
  await files.end();
  endRootRunWindow(run.id);
  await revertProjectFileChanges(project.id, changes);
  expect(await read()).toBe(left);
});

test.each(['before', 'after'])(
  'what a run left out of a chapter and its author puts back %s its end stands in the way of no undo',
  async (when) => {
    const [own, anew] = ['雾从河心起来。船来了。\n\n灯灭了。', '雾从江心起来。\n\n灯灭了。'];
    await writeFile(chapter(), '雾从河心起来。\n\n灯灭了。');
    const run = begin();
    const files = await follow(run);
    await writeProjectFile(project.id, PATH, own);
    await patch(run, '', () => writeFile(chapter(), anew));
    const joined = '雾从江心起来。船来了。\n\n灯灭了。';
    const putBack = () => writeProjectFile(project.id, PATH, joined);
    if (when === 'before') await putBack();
    const { changes } = await findChanges(run, files);
    await files.end();
    endRootRunWindow(run.id);
    if (when === 'after') await putBack();
    // An undo keeps that for each time that the change is made again.
    for (let time = 0; time < 2; time += 1) {
      await revertProjectFileChanges(project.id, changes);
      expect(await read()).toBe(own);
      await applyProjectFileChanges(project.id, changes);
      expect(await read()).toBe(joined);
    }
    await writeProjectFile(project.id, PATH, `${joined}钟响了。`);
    expect((await revertProjectFileChanges(project.id, changes)).reverted).toEqual([]);
  },
);

test.each([[[PATH]], [`apply_patch <<EOF\n*** Update File: ${PATH}\nEOF`]])(
  'by %j an agent finds the first line of a text from Windows, and an undo brings back each byte',
  async (step) => {
    await writeFile(chapter(), '\uFEFF# 渡\r\n雾');
    const run = begin();
    const files = await follow(run);
    await takeStep(run, step, async () => {
      const text = await read();
      expect(text.startsWith('# 渡')).toBe(true);
      await writeFile(chapter(), text.replace('渡', '渡口'));
    });
    const { changes } = await findChanges(run, files);
    await files.end();
    endRootRunWindow(run.id);
    await revertProjectFileChanges(project.id, changes);
    expect(await read()).toBe('\uFEFF# 渡\r\n雾');
  },
);

const command = (cmd: string) => ({ name: 'exec_command', arguments: JSON.stringify({ cmd }) });
const LOOK = command(`cat ${PATH}`);
const LOOK_AT_LINES = command(`nl -ba ${PATH}`);
const LOOK_AT_TWO = command(`cat ${PATH} 下.md`);
const LOOK_ABOVE = command(`sed -n 1,2p ${PATH}`);
const LOOK_BELOW = command(`sed -n '3,$p' ${PATH}`);
const FIND = command(`rg -n 她笑 ${PATH}`);
const TAKE_OUT = command(`sed -i 3d ${PATH}`);
/** What the agent is shown of the lines of a text. */
const LOOKS = new Map<JsonRecord, (lines: readonly string[]) => string>([
  [LOOK, (lines) => lines.join('\n')],
  [LOOK_AT_LINES, (lines) => lines.map((line, i) => `     ${i + 1}\t${line}\r\n`).join('')],
  [LOOK_AT_TWO, (lines) => `${lines.join('\n')}# 下\n\n船来了。`],
  [LOOK_ABOVE, (lines) => lines.slice(0, 2).join('\n')],
  [LOOK_BELOW, (lines) => lines.slice(2).join('\n')],
  [FIND, (lines) => `3:${lines[2]}`],
]);
const RENAME = command("sed -i 's/陆沉舟/陆渊/g' *.md");
const WRITE = command(`cat > ${PATH} <<EOF\n雾。\n\n\\"陆沉舟\\"没有回头。\nEOF`);
const GO_ON = command(`python3 -c 'put("\\"陆沉舟\\"没有回头。", "雾散了。")'`);
const CORRECT = {
  name: 'apply_patch',
  input: `*** Update File: ${PATH}\n-"陆沉舟"没有回头。她笑了。\n+"陆沉舟"没有回头。她哭了。`,
};
const [LEFT, BACK, ASKED] = ['are as it leaves them', 'come back', 'wait for their author'];
test.each<[string, string | undefined, ...(readonly [JsonRecord, string, string])[]]>([
  ['names somebody otherwise', LEFT, [RENAME, '沉舟', '渊']],
  ['corrects them', LEFT, [CORRECT, '笑', '哭']],
  ['reads them, and writes the chapter anew', LEFT, [LOOK, '', ''], [WRITE, '她笑了。', '']],
  ['reads two chapters at once, and does so', LEFT, [LOOK_AT_TWO, '', ''], [WRITE, '她笑了。', '']],
  ['reads their lines, and does so', LEFT, [LOOK_AT_LINES, '', ''], [WRITE, '她笑了。', '']],
  [
    'reads them in two pieces, and does so',
    LEFT,
    [LOOK_BELOW, '', ''],
    [LOOK_ABOVE, '', ''],
    [WRITE, '她笑了。', ''],
  ],
  ['reads what is above them, and does so', BACK, [LOOK_ABOVE, '', ''], [WRITE, '她笑了。', '']],
  ['finds their line, and takes it out', LEFT, [FIND, '', ''], [TAKE_OUT, '她笑了。', '']],
  ['writes on behind the part that it has read', LEFT, [GO_ON, '头。', '头。\n\n雾散了。']],
  ['writes the chapter from memory', BACK, [WRITE, '她笑了。', '']],
  [
    'does so after it has named somebody otherwise',
    BACK,
    [RENAME, '沉舟', '渊'],
    [WRITE, '渊"没有回头。她笑了。', '沉舟"没有回头。'],
  ],
  ['deletes a line by its number', ASKED, [TAKE_OUT, '"陆沉舟"没有回头。她笑了。', '']],
  ['puts a copy back', BACK, [command(`cp /tmp/1.md ${PATH}`), '她笑了。', '']],
  [
    'names somebody otherwise in a copy, and puts that back',
    BACK,
    [command(`mv /tmp/1.md ${PATH}`), '沉舟"没有回头。她笑了。', '渊"没有回头。'],
  ],
])('words that its author saves beside an agent that %s %s', async (_, fate, ...steps) => {
  const before = '雾。\n\n"陆沉舟"没有回头。';
  await writeFile(chapter(), before);
  const run = begin();
  const files = await follow(run);
  const { onAsked, onCalls, onAnswered, end } = await openTurn(run);
  await writeProjectFile(project.id, PATH, `${before}她笑了。`);
  let written = '';
  for (const [call, from, to] of steps) {
    await onCalls?.([call]);
    written = (await read()).replace(from, to);
    await writeFile(chapter(), written);
    await onAsked?.();
    const answer = LOOKS.get(call)?.((await read()).split('\n')) ?? '';
    await onAnswered?.({ name: '', input: `${call.arguments}`, answer, isRefused: false });
  }
  await end();
  await files.end();
  endRootRunWindow(run.id);
  const { content, lacksSaved } = await readProjectFile(project.id, PATH);
  const isBack = content !== written && content.includes('她笑了。');
  expect(lacksSaved ? ASKED : isBack ? BACK : LEFT).toBe(fate);
});

test.each([
  ['from an older reading', true],
  ['once it has read the text without it', false],
])(
  'a line that its author deletes beside an agent, and this writes again %s, goes once more: %s',
  async (_, isUnread) => {
    const before = '雾。\n\n灯灭了。';
    await writeFile(chapter(), before);
    const run = begin();
    const files = await follow(run);
    const { onAsked, onCalls, onAnswered, end } = await openTurn(run);
    await writeProjectFile(project.id, PATH, '雾。');
    const look = { name: '', input: LOOK.arguments, answer: '雾。', isRefused: false };
    if (!isUnread) await onAnswered?.(look);
    await onCalls?.([command(`cat > ${PATH} <<EOF\n${before}\nEOF`)]);
    await writeFile(chapter(), before);
    await onAsked?.();
    await end();
    await files.end();
    endRootRunWindow(run.id);
    expect(await read()).toBe(isUnread ? '雾。' : before);
  },
);

test.each([
  ['a command that divides the chapter', false, command('python3 divide.py')],
  ['an agent that puts a copy aside and writes it anew', true, WRITE],
])(
  'words that go to another file by %s are missed where they were: %s',
  async (_, isLost, call) => {
    const [above, below] = ['雾。', '"陆沉舟"没有回头。'];
    await writeFile(chapter(), `${above}\n\n${below}`);
    const run = begin();
    const files = await follow(run);
    const { onAsked, onCalls, end } = await openTurn(run);
    await writeProjectFile(project.id, PATH, `${above}\n\n${below}\n\n她笑了。`);
    await onCalls?.([call]);
    await writeFile(join(project.folderPath, '下.md'), `${below}\n\n她笑了。`);
    await writeFile(chapter(), isLost ? `${above}\n\n${below}` : above);
    // An editor may look before the step has ended.
    expect((await readProjectFile(project.id, PATH)).lacksSaved).toBe(isLost);
    await onAsked?.();
    await end();
    await files.end();
    endRootRunWindow(run.id);
    expect((await read()).includes('她笑了。')).toBe(isLost);
  },
);

const [FOG, BRIDGE, LAMP, SHIP] = [
  '雾从江面漫上来。',
  '桥上没有一个人。',
  '灯一盏一盏灭了。',
  '船在天亮前走了。',
];
const [SMILE, SIGH] = ['她忽然笑了。', '他叹了口气。'];
const tell = (...paragraphs: readonly string[]) => paragraphs.join('\n\n');
type Step = Readonly<Record<string, string | null>>;
test.each<readonly [string, ...Step[]]>([
  ['gives it another name', { '新.md': tell(FOG, BRIDGE, LAMP) }, { [PATH]: null }],
  ['does so the other way round', { [PATH]: null }, { '新.md': tell(FOG, BRIDGE, LAMP) }],
  ['moves it first', { [PATH]: null, '新.md': 'moved' }, { '新.md': tell(FOG, BRIDGE, LAMP) }],
  ['joins it to another', { '下.md': tell(SHIP, FOG, BRIDGE, LAMP), [PATH]: null }],
  ['divides it', { [PATH]: tell(FOG, BRIDGE), '下.md': tell(LAMP, SHIP) }],
  ['divides it from below', { '下.md': tell(LAMP, SHIP) }, { [PATH]: tell(FOG, BRIDGE) }],
  ['puts it aside', { [PATH]: null, '旧.md': 'moved' }, { [PATH]: tell(FOG, BRIDGE, LAMP) }],
])(
  'words saved in a chapter go along with an agent that %s, and writes from memory',
  async (_, ...steps) => {
    const before = tell(FOG, BRIDGE, LAMP, SHIP);
    await writeFile(chapter(), before);
    const run = begin();
    const files = await follow(run);
    const { onAsked, onCalls, onAnswered, end } = await openTurn(run);
    await onAnswered?.({ name: '', input: LOOK.arguments, answer: before, isRefused: false });
    await writeProjectFile(project.id, PATH, tell(FOG + SMILE, BRIDGE, SIGH + LAMP, SHIP));
    const texts = async (names: readonly string[]) =>
      Promise.all(names.map((name) => readFile(join(project.folderPath, name), 'utf8')));
    for (const step of steps) {
      await onCalls?.([command(JSON.stringify(step))]);
      for (const [name, text] of Object.entries(step)) {
        const file = join(project.folderPath, name);
        if (text === 'moved') await rename(chapter(), file);
        else if (text !== null) await writeFile(file, text);
      }
      if ((step as Step)[PATH] === null) await rm(chapter(), { force: true });
      await onAsked?.();
    }
    await end();
    await files.end();
    endRootRunWindow(run.id);
    const left = (await readdir(project.folderPath)).filter((name) =>
      /^(?:EP1|新|下)\.md$/.test(name),
    );
    const all = (await texts(left)).join('\n');
    for (const own of [SMILE, SIGH]) expect(all.split(own)).toHaveLength(2);
    for (const name of [...left, '旧.md'])
      await rm(join(project.folderPath, name), { force: true });
  },
);

test.each([
  ['has a byte order mark', '\uFEFF', '\n'],
  ['breaks its lines as on Windows', '', '\r\n'],
  ['is a novel', `${'长'.repeat(100_000)}\n\n`, '\n'],
  ['cannot be written to', '', '\n'],
])(
  'words that an agent leaves out of a chapter that %s come back, or are offered',
  async (how, mark, end_) => {
    const isLocked = how === 'cannot be written to';
    const laid = (...paragraphs: readonly string[]) =>
      mark + tell(...paragraphs).replaceAll('\n', end_);
    await writeFile(chapter(), laid(FOG, LAMP));
    const run = begin();
    const files = await follow(run);
    const { onAsked, onCalls, end } = await openTurn(run);
    await writeProjectFile(project.id, PATH, laid(FOG, SMILE, LAMP));
    const own = laid(FOG, LAMP, SHIP);
    await onCalls?.([command(`cat > ${PATH} <<EOF\n${own}\nEOF`)]);
    await writeFile(chapter(), own);
    const refuse =
      isLocked && vi.spyOn(documents, 'replaceDocument').mockRejectedValue(new Error());
    await onAsked?.();
    if (refuse) refuse.mockRestore();
    await end();
    await files.end();
    endRootRunWindow(run.id);
    const whole = laid(FOG, SMILE, LAMP, SHIP);
    expect(await readFile(chapter(), 'utf8')).toBe(isLocked ? own : whole);
    expect(Boolean((await readProjectFile(project.id, PATH)).lacksSaved)).toBe(isLocked);
    const offered = await draftHandlers.readDrafts(project.id, 'saved');
    expect(offered.map(({ text }) => text)).toEqual(isLocked ? [whole] : []);
    await draftHandlers.forgetDraft(project.id, 'saved', PATH);
  },
);

test('words saved in two chapters stand in the one that an agent makes of both from memory', async () => {
  const below = join(project.folderPath, '下.md');
  await writeFile(chapter(), tell(FOG, BRIDGE));
  await writeFile(below, tell(LAMP, SHIP));
  const run = begin();
  const files = await follow(run);
  const { onAsked, onCalls, end } = await openTurn(run);
  await writeProjectFile(project.id, '下.md', tell(LAMP, SIGH, SHIP));
  await writeProjectFile(project.id, PATH, tell(FOG, SMILE, BRIDGE));
  await onCalls?.([command(`cat > ${PATH} <<EOF\n${tell(FOG, BRIDGE, LAMP, SHIP)}\nEOF`)]);
  await writeFile(chapter(), tell(FOG, BRIDGE, LAMP, SHIP));
  await rm(below);
  await onAsked?.();
  await end();
  await files.end();
  endRootRunWindow(run.id);
  expect(await read()).toBe(tell(FOG, SMILE, BRIDGE, LAMP, SIGH, SHIP));
});

test.each([
  ['has ended', true],
  ['is still at work', false],
])(
  'an agent that writes from memory leaves the words of another one that %s',
  async (_, hasEnded) => {
    await writeFile(chapter(), tell(FOG, LAMP));
    const [own, other] = [begin(), begin()];
    const [files, others] = [await follow(own), await follow(other)];
    const endOther = async () => {
      await others.end();
      endRootRunWindow(other.id);
    };
    const { onAsked, onCalls, onAnswered, end } = await openTurn(own);
    const look = { name: '', input: LOOK.arguments, answer: await read(), isRefused: false };
    await onAnswered?.(look);
    await patch(other, '', () => writeFile(chapter(), tell(FOG, BRIDGE, LAMP)));
    if (hasEnded) await endOther();
    await onCalls?.([command(`cat > ${PATH} <<EOF\n${tell(FOG, SHIP)}\nEOF`)]);
    await writeFile(chapter(), tell(FOG, SHIP));
    await onAsked?.();
    await end();
    await files.end();
    endRootRunWindow(own.id);
    if (!hasEnded) await endOther();
    expect(await read()).toBe(tell(FOG, BRIDGE, SHIP));
  },
);

test('a sentence that an agent has read half written stands there once when it has left out the rest', async () => {
  await writeFile(chapter(), '雾。');
  const run = begin();
  const files = await follow(run);
  const { onAsked, onCalls, onAnswered, end } = await openTurn(run);
  const half = '雾。\n\n她推开门，';
  await writeProjectFile(project.id, PATH, half);
  await onAnswered?.({ name: '', input: LOOK.arguments, answer: half, isRefused: false });
  for (const more of ['走', '走了。']) await writeProjectFile(project.id, PATH, half + more);
  await onCalls?.([command(`cat > ${PATH} <<EOF\n${half}\nEOF`)]);
  await writeFile(chapter(), half);
  await onAsked?.();
  await end();
  await files.end();
  endRootRunWindow(run.id);
  expect(await read()).toBe(`${half}走了。`);
});

test('runs that were killed with their host are told apart like those that ended', async () => {
  const [first = '', second = '', ended = '', helper = ''] = Array.from({ length: 4 }, randomUUID);
  const named = {
    [first]: ['甲.md', '同.md'],
    [second]: ['同.md'],
    [ended]: ['完.md'],
    [helper]: ['助.md'],
  };
  const paths = ['甲.md', '同.md', '完.md', '助.md', '谁.md'];
  const synchronised = join(project.folderPath, '外.md');
  for (const path of [...paths, '外.md']) await writeFile(join(project.folderPath, path), '雾');
  for (const [runId, files] of Object.entries(named)) {
    const at = '2020-01-01T00:00:00.000Z';
    const input = JSON.stringify({ paths: files });
    const call = { id: '1', kind: 'tool-call', toolName: 'write', input } as const;
    await mkdir(runDir(project, runId), { recursive: true });
    await appendRunEvent(project, runId, { type: 'accepted', at, summary: '' });
    const later = '2020-01-01T00:01:00.000Z';
    await appendRunEvent(project, runId, { type: 'model-trace', at: later, items: [call] });
  }
  // What a file manager leaves there is no run.
  await writeFile(join(runDir(project, first), '..', '.DS_Store'), '');
  const hidden = { visibility: 'hidden', parentRunId: first } as const;
  const message = { type: 'message', id: 'm', role: 'user', createdAt: '', content: '' } as const;
  const { id: branch } = await createConversation(project.id, hidden);
  await appendConversationMessage(project, branch, { ...message, runId: helper });
  const places = [first, second].map((runId) => filesBefore(project, runId));
  const before = await snapshotProjectFiles(project);
  await writeFile(synchronised, '雾外');
  for (const path of paths) await writeFile(join(project.folderPath, path), '写坏了');
  const after = await snapshotProjectFiles(project);
  const keeping = places.map(async (place) => {
    await mkdir(place);
    const kept = keepTexts(project, before, place);
    for (const path of [...paths, '外.md']) {
      const [found, left] = [before, after].map((files) => files.get(path) ?? undefined);
      // What another program wrote meanwhile was never theirs.
      kept.note({ path, found, left, isOwn: path !== '外.md', isLeftOut: false });
    }
    await kept.note(false);
    return kept;
  });
  const records = await Promise.all(keeping);

  const inShort = (changes: readonly ProjectFileChange[] = []) =>
    new Set(changes.map(({ path, hasOtherWriter }) => path + (hasOtherWriter ? '*' : '')));
  const told = async (runId: string) => {
    const [event] = await changesOfKilledRun(project, runId);
    return [inShort(event?.changes), inShort(event?.unattributedChanges)];
  };
  expect(await told(first)).toEqual([
    new Set(['甲.md', '同.md*', '助.md']),
    new Set(['完.md*', '谁.md']),
  ]);
  expect(await told(second)).toEqual([
    new Set(['同.md*']),
    new Set(['甲.md*', '完.md*', '助.md*', '谁.md']),
  ]);
  for (const record of records) await record.end();
});

test.each([
  ['its model thinks', new Set()],
  ['a command is at work, which may have written it,', new Set([PATH, '外.md', '我.md'])],
])(
  'what another computer wrote since a host was killed while %s is no run’s',
  async (when, unsure) => {
    await writeFile(chapter(), '雾');
    const run = begin();
    await follow(run);
    const [own, lost] = ['我.md', '漏.md'];
    for (const name of [own, lost]) {
      const text = '雾。\n\n我。';
      await writeProjectFile(project.id, name, text);
      await draftHandlers.keepDraft(project.id, { kind: 'saved', name, startedFrom: '', text });
    }
    const lay = (name: string, text: string) => writeFile(join(project.folderPath, name), text);
    await takeStep(run, [own], () => lay(own, '雾散了。\n\n我。'));
    await takeStep(run, [lost], () => lay(lost, '雾散了。'));
    await patch(run, '甲');
    const isAtWork = when !== 'its model thinks';
    const isOpen = async () => (await readKeptTexts(filesBefore(project, run.id)))?.isOpen;
    await vi.waitFor(async () => expect(await isOpen()).toBe(false));
    if (isAtWork) {
      await changeSteps(project, run.id, (steps) => steps.set('x', undefined));
      expect(await isOpen()).toBe(true);
    }
    await appendFile(chapter(), '外');
    await lay('外.md', '外');
    await lay(own, '雾散了。');

    const [event] = await changesOfKilledRun(project, run.id);
    endRootRunWindow(run.id);
    expect(event?.changes).toMatchObject([
      { path: lost, nextContent: '雾散了。' },
      { path: own, nextContent: '雾散了。\n\n我。' },
      { path: PATH, nextContent: '雾甲' },
    ]);
    expect(new Set(event?.unattributedChanges?.map(({ path }) => path))).toEqual(unsure);
    // Nor does its agent know any of that.
    const isRead = event?.unattributedChanges?.some((change) => !change.isPartlyUnseen);
    expect(isRead ?? false).toBe(false);
    await revertProjectFileChanges(project.id, event?.changes ?? []);
    expect(await read()).toBe('雾甲外');
    // What the author has deleted at home, nobody puts back here; what the agent has left out, somebody has to.
    const offered = (await draftHandlers.readDrafts(project.id, 'saved')).map(({ name }) => name);
    expect(new Set(offered)).toEqual(new Set(isAtWork ? [own, lost] : [lost]));
    await rm(join(project.folderPath, '外.md'));
  },
);

test.each(LENGTHS)(
  'a %s that was cut off comes back, though its host was killed',
  async (_of, text) => {
    const whole = `雾\n\n渡\n\n${text}灯`;
    await writeFile(chapter(), whole);
    const run = begin();
    await follow(run);
    await patch(run, '', () => writeFile(chapter(), '雾\n\n渡'));
    await writeProjectFile(project.id, PATH, '雾，我的\n\n渡');
    await patch(run, '', () => writeFile(chapter(), '雾，我的'));
    const place = filesBefore(project, run.id);
    await vi.waitFor(async () =>
      expect((await readKeptTexts(place))?.steps.get(PATH)).toHaveLength(1),
    );

    // As a power cut may leave it.
    await appendFile(join(place, 'texts'), Buffer.alloc(64));
    const [event] = await changesOfKilledRun(project, run.id);
    endRootRunWindow(run.id);
    await revertProjectFileChanges(project.id, event?.changes ?? []);
    expect(await read()).toBe(whole.replace('雾', '雾，我的'));
  },
);

test.each(LENGTHS)(
  'a %s that a command has emptied comes back, though its host was killed meanwhile',
  async (_of, text) => {
    await writeFile(chapter(), `${text}雾`);
    const run = begin();
    await follow(run);
    await writeProjectFile(project.id, PATH, `${text}雾，我的`);
    await duringCommand(run, () => appendFile(chapter(), '甲'));
    await changeSteps(project, run.id, (steps) => steps.set('x', undefined));
    await writeFile(chapter(), '');
    const [event] = await changesOfKilledRun(project, run.id);
    endRootRunWindow(run.id);
    await revertProjectFileChanges(project.id, event?.unattributedChanges ?? []);
    await revertProjectFileChanges(project.id, event?.changes ?? []);
    expect(await read()).toBe(`${text}雾，我的`);
  },
);

test('what an agent has written itself is told apart from the words that came back, though its host was killed', async () => {
  await writeFile(chapter(), tell(FOG, LAMP));
  const run = begin();
  await follow(run);
  const { onAsked, onCalls } = await openTurn(run);
  await writeProjectFile(project.id, PATH, tell(FOG, SMILE, LAMP));
  const own = tell(FOG, LAMP, SHIP);
  await onCalls?.([command(`cat > ${PATH} <<EOF\n${own}\nEOF`)]);
  await writeFile(chapter(), own);
  await onAsked?.();
  const [event] = await changesOfKilledRun(project, run.id);
  endRootRunWindow(run.id);
  const { hash } = digestBytes(Buffer.from(own));
  const left = { nextContent: tell(FOG, SMILE, LAMP, SHIP), isPartlyUnseen: true };
  expect(event?.changes).toMatchObject([{ ...left, writtenHash: hash }]);
});

test('a chapter that was being moved when its host was killed is not offered back at its old place', async () => {
  await writeFile(chapter(), FOG);
  const run = begin();
  await follow(run);
  const text = tell(FOG, SMILE);
  await writeProjectFile(project.id, PATH, text);
  await draftHandlers.keepDraft(project.id, { kind: 'saved', name: PATH, startedFrom: FOG, text });
  await changeSteps(project, run.id, (steps) => steps.set('x', undefined));
  await rename(chapter(), join(project.folderPath, '新.md'));
  await changesOfKilledRun(project, run.id);
  endRootRunWindow(run.id);
  const offered = await draftHandlers.readDrafts(project.id, 'saved');
  expect(offered.map(({ name }) => name)).not.toContain(PATH);
});
