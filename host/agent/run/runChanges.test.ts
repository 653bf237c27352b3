import { randomUUID } from 'node:crypto';
import { appendFile, mkdir, readFile, utimes, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { beforeAll, expect, test, vi } from 'vitest';
import type { ProjectFileChange } from '../../../shared/records/file';
import type { ProjectRecord } from '../../../shared/records/project';
import { appendConversationMessage, createConversation } from '../../projects/conversations';
import { createProject } from '../../projects/newProject';
import { appendRunEvent, filesBefore, runDir } from '../../projects/runRecords';
import { noteRunTexts } from '../../workspace/authorChanges';
import { followProjectFiles } from '../../workspace/fileChanges';
import { readKeptSnapshot } from '../../workspace/keptSnapshot';
import { writeProjectFile } from '../../workspace/projectFiles';
import { revertProjectFileChanges } from '../../workspace/revertChanges';
import { registerRun } from '../activeRuns';
import { createAgentRun, rootRunOf } from './agentRun';
import { changedMeanwhile } from './changedMeanwhile';
import { lookForOtherWriters } from './otherWriters';
import { changesOfKilledRun, findChanges } from './runChanges';
import { beginRootRunWindow, endRootRunWindow } from './runWindows';

let project: ProjectRecord;
beforeAll(async () => {
  project = await createProject({ name: '雾渡' });
});

const PATH = '第1章.md';
const chapter = () => join(project.folderPath, PATH);
const read = () => readFile(chapter(), 'utf8');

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

/** By a step that says which file it writes. */
async function patch(run: Run, text: string): Promise<void> {
  const input = JSON.stringify({ changes: [{ path: chapter(), kind: 'update' }] });
  const call = { id: '1', kind: 'tool-call', toolName: 'apply_patch', input } as const;
  await run.record({ type: 'model-trace', items: [call] });
  await appendFile(chapter(), text);
  await noteRunTexts(project, { runId: rootRunOf(run) }, [PATH]);
}

/** What happens while a command is at work, which does not say whether it writes. */
async function duringCommand(run: Run, happens: () => Promise<void>): Promise<void> {
  const since = Date.now();
  await happens();
  const found = await changedMeanwhile(run, since);
  const changedPaths = await noteRunTexts(project, { runId: run.id, isGuess: true }, found);
  const call = { id: '1', kind: 'tool-call', toolName: 'exec', changedPaths } as const;
  await run.record({ type: 'model-trace', items: [call] });
}

/** The files from the moment on in which a run begins its work. */
async function follow(run: Run) {
  await lookForOtherWriters(run);
  return followProjectFiles(project, undefined, run.id);
}

/** Each adds a word to one chapter: two runs, 甲 and 乙, the author, and another program. */
const writers = {
  甲: ({ own }: Runs) => patch(own, '甲'),
  '甲 by a command': ({ own }: Runs) => duringCommand(own, () => appendFile(chapter(), '甲')),
  'a helper of 甲': ({ own }: Runs) => patch(begin(own.id), '甲'),
  'a helper of 甲 by a command': ({ own }: Runs) =>
    duringCommand(begin(own.id), () => appendFile(chapter(), '甲')),
  乙: ({ other }: Runs) => patch(other(), '乙'),
  '乙 by a command': ({ other }: Runs) => duringCommand(other(), () => appendFile(chapter(), '乙')),
  '甲 while 乙 only looks': ({ own, other }: Runs) =>
    duringCommand(other(), () => patch(own, '甲')),
  'the author': async () => writeProjectFile(project.id, PATH, `${await read()}我`),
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
  [[], ['甲 by a command', '乙 by a command'], 'unconfirmed, and another’s', '雾'],
  [[], ['甲', '乙'], 'its own, and another’s', '雾甲乙'],
  [[], ['甲 by a command', '乙'], 'unconfirmed, and another’s', '雾'],
  [[], ['乙', '甲'], 'its own, and another’s', '雾乙'],
  [['乙'], ['甲'], 'its own', '雾乙'],
  [[], ['a helper of 甲 by a command'], 'its own', '雾'],
  [[], ['another program'], 'unconfirmed', '雾'],
  [[], ['乙 by a command', 'another program'], 'unconfirmed, and another’s', '雾'],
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

test.each<[steps: Writer[], left: string]>([
  [['another program', '甲'], '雾外'],
  [['another program', '甲 by a command'], '雾外'],
  [['甲', 'another program'], '雾甲外'],
])('an undo after %j keeps what the other program wrote', async (steps, left) => {
  await writeFile(chapter(), '雾');
  const own = begin();
  const files = await follow(own);
  for (const writer of steps) {
    await setTimeout(20);
    await writers[writer]({ own, other: () => own });
    await setTimeout(20);
    await lookForOtherWriters(own, writer !== 'another program');
  }

  const { changes } = await findChanges(own, files);
  await files.end();
  endRootRunWindow(own.id);
  await revertProjectFileChanges(project.id, changes);
  expect(await read()).toBe(left);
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
  await lookForOtherWriters(run);
  await duringCommand(run, async () => {
    if (when !== 'between two steps') await synchronise();
  });

  const { changes } = await findChanges(run, files);
  await files.end();
  endRootRunWindow(run.id);
  await revertProjectFileChanges(project.id, changes);
  expect(await read()).toBe(left);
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
  for (const path of paths) await writeFile(join(project.folderPath, path), '雾');
  for (const [runId, files] of Object.entries(named)) {
    const at = '2020-01-01T00:00:00.000Z';
    const input = JSON.stringify({ paths: files });
    const call = { id: '1', kind: 'tool-call', toolName: 'write', input } as const;
    await mkdir(runDir(project, runId), { recursive: true });
    await appendRunEvent(project, runId, { type: 'accepted', at, summary: '' });
    const later = '2020-01-01T00:01:00.000Z';
    await appendRunEvent(project, runId, { type: 'model-trace', at: later, items: [call] });
  }
  const hidden = { visibility: 'hidden', parentRunId: first } as const;
  const message = { type: 'message', id: 'm', role: 'user', createdAt: '', content: '' } as const;
  const { id: branch } = await createConversation(project.id, hidden);
  await appendConversationMessage(project, branch, { ...message, runId: helper });
  for (const place of [first, second].map((runId) => filesBefore(project, runId))) {
    await followProjectFiles(project, place);
    await vi.waitFor(async () => expect(await readKeptSnapshot(join(place, 'texts'))).toBeTruthy());
  }
  for (const path of paths) await writeFile(join(project.folderPath, path), '写坏了');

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
});
