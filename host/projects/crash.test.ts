/*
 * Kills a writing host again and again and checks what is left on disk. The writer is bundled into
 * a program of its own and is given the test's data folder, and the test reads the results back
 * through the ordinary project functions. The rounds build on one another: start is the first
 * count for the next writer, whose printed lines tell what it had finished.
 */
import { spawn } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { build } from 'esbuild';
import { expect, test } from 'vitest';
import { desktop } from '../desktop/port';
import { readProjectFile } from '../workspace/projectFiles';
import {
  appendConversationMessage,
  createConversation,
  listConversations,
  readConversation,
} from './conversations';
import { workspaceFolder } from './dataRoots';
import { createProject } from './newProject';
import { listProjects } from './projectList';
import { requireProject } from './projectStore';

const KILLS = 10;
const THINGS = ['message', 'document', 'name', 'conversation', 'project'];
const folder = dirname(desktop.app.getPath('userData'));

/**
 * Both ends count: 3 to 5 gives 3, 4, 5. With -1 as the end, for a thing that was never reported,
 * it is empty and asks for nothing.
 */
const range = (from: number, to: number): number[] =>
  Array.from({ length: Math.max(0, to - from + 1) }, (_, index) => from + index);

/** Lets a host write for a moment, kills it, and answers the last count of each thing it finished. */
async function writeAndKill(program: string, args: readonly string[], life: number) {
  const child = spawn(process.execPath, [program, folder, ...args], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  let output = '';
  child.stdout.setEncoding('utf8').on('data', (text) => {
    // The time runs from the first output, so a slow start takes nothing from it.
    if (!output) setTimeout(() => child.kill('SIGKILL'), life);
    output += text;
  });
  // Unlike exit, close waits until the pipe has ended, so lines printed just before the kill are
  // still read.
  await new Promise((resolve) => child.once('close', resolve));
  const lines = output.trim().split('\n');
  return (what: string): number =>
    Number(lines.findLast((line) => line.startsWith(`${what} `))?.split(' ')[1] ?? -1);
}

/** The count that a text of the writer bears, when it is whole. */
function countOf(text: string): number {
  const [count = ''] = text.split(' ', 1);
  // A text that is cut short, or mixed from two counts, differs from its first word repeated.
  expect(text === `${count} `.repeat(40_000)).toBe(true);
  return Number(count);
}

test('a killed host loses nothing that it had finished, and shows nothing half-written', async () => {
  const program = join(folder, 'crashWriter.mjs');
  await build({
    entryPoints: ['host/testing/crashWriter.ts'],
    outfile: program,
    bundle: true,
    format: 'esm',
    platform: 'node',
    target: 'node20',
  });
  const still = await createProject({ name: '旧作' });
  const quiet = await createConversation(still.id, { title: '不动' });
  await appendConversationMessage(still, quiet.id, {
    type: 'message',
    id: 'm',
    role: 'user',
    createdAt: '2030-01-01T00:00:00.000Z',
    content: '一个字也不能少',
  });
  const seeStill = async () => [
    await requireProject(still.id),
    await listConversations(still.id),
    await readConversation(still.id, quiet.id),
    await readProjectFile(still.id, 'README.md'),
  ];
  const before = await seeStill();
  const { id } = await createProject({ name: '新作' });
  const conversation = await createConversation(id, { title: '写' });

  let start = 0;
  for (let kill = 0; kill < KILLS; kill++) {
    // Lives grow from 40 to 175 ms, so the kills fall at different points of the work.
    const last = await writeAndKill(program, [id, conversation.id, String(start)], 40 + kill * 15);

    const messages = await readConversation(id, conversation.id);
    const counts = messages.map(({ content }) => countOf(content));
    // More may be there than was reported, but nothing reported may be missing.
    expect(counts).toEqual(expect.arrayContaining(range(start, last('message'))));
    const titles = (await listConversations(id)).map(({ title }) => title);
    expect(titles).toEqual(
      expect.arrayContaining(range(start, last('conversation')).map((count) => `对话${count}`)),
    );
    const names = (await listProjects()).map(({ name }) => name);
    expect(names).toEqual(
      expect.arrayContaining(range(start, last('project')).map((count) => `新书${count}`)),
    );
    // One more may have been finished without the time to say so.
    if (last('document') >= 0) {
      const { content } = await readProjectFile(id, '正文/第一章.md');
      expect(countOf(content) - last('document')).toBeOneOf([0, 1]);
    }
    if (last('name') >= 0) {
      const { name } = await requireProject(id);
      expect(name).toBeOneOf([last('name'), last('name') + 1].map((count) => `第${count}稿`));
    }
    expect(await seeStill()).toEqual(before);
    // With 7 as the highest reported count, 8 may be on disk unreported, so the next round begins
    // at 9.
    start = Math.max(...THINGS.map(last)) + 2;
  }
  // A round that finishes its first count moves start by at least 2. Hosts killed before that
  // would leave the checks above with nothing to look for.
  expect(start).toBeGreaterThanOrEqual(KILLS * 2);
  expect(readdirSync(workspaceFolder()).filter((name) => name.includes('damaged'))).toEqual([]);
  // Parsed directly, since listing the projects can fall back on the copy, which would hide a
  // broken list.
  expect(() =>
    JSON.parse(readFileSync(join(workspaceFolder(), 'projects.json'), 'utf8')),
  ).not.toThrow();
});
