import { execFileSync } from 'node:child_process';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { conversationIn, openConversation, readQueue, teachModel, waitFor } from './conversation';
import { signIn } from './signIn';
import { killHost, startWorkbench, until, type Workbench } from './workbench';

const userData = mkdtempSync(join(tmpdir(), 'inkloom-window-'));
const options = { userData, env: { INKLOOM_SERVICE_CONTROL: '1' } };
let workbench: Workbench;

afterAll(async () => {
  await workbench?.stop();
  rmSync(userData, { recursive: true, force: true, maxRetries: 10 });
});

const isAtWork = (command: string) =>
  execFileSync('ps', ['-A', '-o', 'args='], { encoding: 'utf8' }).includes(command);

test('after a crash nothing works on, and the message can be sent again or left', async () => {
  workbench = await startWorkbench(options);
  await signIn(workbench);
  const { project, conversationId, ...before } = await openConversation(workbench, '雾渡');
  const sleep = `sleep ${1000 + Math.random()}`;
  const command = `echo 雾 > 开头.md; ${sleep}; echo 迟 > 开头.md`;
  await teachModel(workbench, '写开头', waitFor(command));
  writeFileSync(join(project.folderPath, '开头.md'), '旧的开头');
  const id = await before.queue('写开头');
  before.run(id).catch(() => {});
  const other = await openConversation(workbench, '归舟');
  await teachModel(workbench, '慢慢写', [{ text: '船从雾里来。'.repeat(500), delayMs: 100 }]);
  const slow = await other.queue('慢慢写');
  other.run(slow).catch(() => {});
  await until('the command', () => isAtWork(sleep));
  const records = join(userData, '.quenda/projects', other.project.id);
  const kept = join(records, 'runs', slow, 'response.md');
  await until('the beginning of the reply', () => existsSync(kept));
  killHost(userData);
  // On a slow machine the agent notices by itself; mostly the next start has to end it.
  await workbench.stop();

  workbench = await startWorkbench(options);
  await workbench.page.locator('.side-account').waitFor();
  expect(await readQueue(workbench)).toMatchObject({
    messages: [{ id, status: 'interrupted' }, { status: 'interrupted' }],
    reasons: Array(2).fill('应用重启后已暂停，请检查上次结果再继续'),
  });
  expect(isAtWork(sleep)).toBe(false);
  expect(readFileSync(join(project.folderPath, '开头.md'), 'utf8')).toBe('雾\n');

  // What it had written over by then can be taken back. Its command was at work, and others may have written as well.
  const after = conversationIn(workbench, project, conversationId);
  const [change] = (await after.messages())
    .flatMap(({ events = [] }) => events)
    .flatMap((event) => (event.type === 'file-change' ? event.unattributedChanges : []));
  expect(change).toMatchObject({ path: '开头.md', previousContent: '旧的开头' });

  await teachModel(workbench, '写开头', [{ text: '接着写。' }]);
  // The pages start what may run by themselves.
  await after.resume({ type: 'retry', id });
  await until('the reply', async () => (await after.messages()).at(-1)?.content === '接着写。');

  // What the agent had said is there, and whoever simply writes on is answered as well.
  const { page } = workbench;
  await page.locator('.msg-ai').last().getByText('船从雾里来。').waitFor();
  await teachModel(workbench, '快些', [{ text: '这就好。' }]);
  await page.getByRole('textbox', { name: '任务指令' }).fill('快些写');
  await page.keyboard.press('Enter');
  await page.locator('.msg-ai').last().getByText('这就好。').waitFor();
  await until('an empty queue', async () => !(await readQueue(workbench)).messages.length);
});
