import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { conversationIn, openConversation, runCommand, teachModel, waitFor } from './conversation';
import { signIn } from './signIn';
import { closeBesidePet, killPage, startWorkbench, until, type Workbench } from './workbench';

let workbench: Workbench;
beforeAll(async () => {
  workbench = await startWorkbench({ env: { INKLOOM_SERVICE_CONTROL: '1' } });
  await signIn(workbench);
});
afterAll(() => workbench?.stop());

const endOf = (round: string, action: string) =>
  `${round}\n\n\`\`\`inkloom-goal-round\n{"action":"${action}","reason":""}\n\`\`\``;

const PLAN = `mkdir -p 目标 验收 && printf '# 目标\n\n## 验收标准\n三章，每章八百字。\n' > 目标/spec.md && cat > 验收/verify.mjs <<'END'
import { existsSync, readFileSync } from 'node:fs';
const isWritten = (n) => existsSync(\`第\${n}章.md\`) && readFileSync(\`第\${n}章.md\`, 'utf8').length >= 800;
const chapters = [1, 2, 3].filter(isWritten).length;
console.log(JSON.stringify({ done: chapters === 3, stop: false, metrics: { chapters, total: 3 }, reason: '' }));
END`;
const writeChapter = (n: number) =>
  runCommand(`node -e "require('fs').writeFileSync('第${n}章.md', '雾'.repeat(900))"`);

test('an author sets a goal, agrees to it, and says when it is reached', async () => {
  const { page } = workbench;
  await teachModel(workbench, '写完三章', [
    { tools: [runCommand(PLAN)] },
    { text: endOf('规格书和验收脚本写好了。', 'spec') },
  ]);
  const field = page.getByRole('textbox', { name: '任务指令' });
  await field.click();
  await page.keyboard.type('/goal 写完三章，每章不少于 800 字');
  await page.keyboard.press('Enter');
  const card = (name: string) => page.getByRole('region', { name });
  await card('目标规格书已就绪').waitFor();

  const write = (n: number) => [
    { tools: [runCommand('sleep 1'), writeChapter(n)] },
    { text: endOf(`第${n}章写好了。`, 'advance') },
  ];
  await teachModel(workbench, '目标模式（执行阶段）', write(1));
  await teachModel(workbench, '语气收一点', [...write(2), ...write(3)]);
  await field.click();
  await page.keyboard.type('可以，开始吧');
  await page.keyboard.press('Enter');
  // It hears its author before the next chapter.
  await page.getByRole('button', { name: '停止任务' }).waitFor();
  await page.keyboard.type('语气收一点');
  await page.keyboard.press('Enter');
  await card('目标已判定完成').getByText('已写 3/3').waitFor();
  if (process.env.SHOT) await page.screenshot({ path: process.env.SHOT });
  const thread = await page.locator('.thread').innerText();
  expect(thread.match(/第\d章写好了。|语气收一点/g)).toEqual([
    '第1章写好了。',
    '语气收一点',
    '第2章写好了。',
    '第3章写好了。',
  ]);
  // Neither does an author read it who looks at how the reply came about.
  await page.getByRole('region', { name: 'AI 过程' }).last().getByRole('button').first().click();
  await page.getByText('第2章写好了。').nth(1).waitFor();
  expect(await page.locator('.thread').innerText()).not.toContain('inkloom-goal-round');

  await page.getByRole('button', { name: '确认完成' }).click();
  await card('目标已判定完成').waitFor({ state: 'hidden' });
  await page.getByText('目标已完成。').waitFor();
  await page.reload();
  await page.getByText('第2章写好了。').waitFor();
  expect(await card('目标已判定完成').count()).toBe(0);
});

test('whoever ends a goal after a stop is not told that it is unfinished', async () => {
  const { page } = workbench;
  await openConversation(workbench, '半途');
  await page.reload();
  await teachModel(workbench, '只写一章', [
    { tools: [runCommand(PLAN)] },
    { text: endOf('规格书和验收脚本写好了。', 'spec') },
  ]);
  await page.locator('.side-row', { hasText: '半途' }).hover();
  await page.getByRole('button', { name: '在半途中新建对话' }).click();
  await page.getByRole('textbox', { name: '任务指令' }).fill('/goal 只写一章');
  await page.keyboard.press('Enter');
  await teachModel(workbench, '目标模式（执行阶段）', waitFor('sleep 600'));
  await page.getByRole('button', { name: '开始执行' }).click();
  await page.getByRole('button', { name: '停止任务' }).click();
  const queue = page.getByRole('region', { name: '待发消息队列' });
  await queue.getByText('未完成').waitFor();
  await page.getByRole('button', { name: '终止目标' }).click();
  await page.getByRole('button', { name: '确认终止' }).click();
  await queue.waitFor({ state: 'hidden' });
});

type Leave = (workbench: Workbench, isDone: () => Promise<unknown>) => Promise<Workbench>;

test.each<[string, Leave]>([
  ['page dies', killPage],
  ['window is closed beside the pet', closeBesidePet],
])('a goal works on while its %s, and the next page shows it', async (how, leave) => {
  const { conversationId, project, ...conversation } = await openConversation(workbench, how);
  await teachModel(workbench, '三章都写', [
    { tools: [runCommand(PLAN)] },
    { text: endOf('规格书和验收脚本写好了。', 'spec') },
  ]);
  await conversation.run(await conversation.queue('/goal 三章都写'));
  const rounds = [1, 2, 3].flatMap((n) => [
    { tools: [runCommand('sleep 1'), writeChapter(n)] },
    { text: endOf(`第${n}章写好了。`, 'advance') },
  ]);
  await teachModel(workbench, '目标模式（执行阶段）', rounds);
  conversation.run(await conversation.queue('/goal')).catch(() => {});
  const chapter = (n: number) =>
    until(`chapter ${n}`, () => existsSync(join(project.folderPath, `第${n}章.md`)));
  await chapter(1);
  workbench = await leave(workbench, () => chapter(3));
  const { messages } = conversationIn(workbench, project, conversationId);
  await until('the end', async () => (await messages()).at(-1)?.content.includes('已判定完成'));
  expect((await messages()).slice(-3).map(({ content }) => content.slice(0, 8))).toEqual([
    '第1章写好了。',
    '第2章写好了。',
    '第3章写好了。\n',
  ]);
});

const askHelper = (instruction: string) => ({
  name: 'mcp__inkloom__quenda_subagent_run',
  arguments: {
    tasks: [{ idempotencyKey: instruction, title: '查前后', instruction, purpose: 'verification' }],
  },
});

test('what a helper of the agent has found reaches the agent', async () => {
  const conversation = await openConversation(workbench, '雾渡');
  await teachModel(workbench, '请人看看', [
    { tools: [askHelper('对照大纲看第一章')] },
    { text: '有人看过了。' },
  ]);
  await teachModel(workbench, '支线任务说明', [{ text: '第二段和大纲不一致。' }]);
  const id = await conversation.queue('请人看看');
  expect(await conversation.run(id)).toBe('有人看过了。');
  const [, answer] = await conversation.messages();
  expect(JSON.stringify(answer?.events)).toContain('第二段和大纲不一致。');
});

test('whoever stops a run stops its helpers and all that they have started', async () => {
  const conversation = await openConversation(workbench, '停下');
  const sleep = `sleep ${1000 + Math.random()}`;
  await teachModel(workbench, '请人慢慢看', [{ tools: [askHelper('慢慢看')] }]);
  await teachModel(workbench, '支线任务说明', waitFor(sleep));
  const isAtWork = () =>
    execFileSync('ps', ['-A', '-o', 'args='], { encoding: 'utf8' }).includes(sleep);
  const id = await conversation.queue('请人慢慢看');
  const reply = conversation.run(id);
  await until('the command', isAtWork);
  await conversation.stop(id);
  expect(await reply).toContain('Run cancelled');
  await until('the end of the command', () => !isAtWork());
});

test('a rule of the author’s sends its instruction at its minute, and the thread shows what came', async () => {
  const { page } = workbench;
  await openConversation(workbench, '日更');
  await page.reload();
  await teachModel(workbench, '写今天的一章', [{ text: '今天的一章写好了。' }]);
  await page.getByRole('button', { name: '自动化' }).click();
  await page.getByRole('button', { name: '新建自动化' }).last().click();
  const dialog = page.getByRole('dialog', { name: '新建自动化' });
  await dialog.getByLabel('任务名称').fill('每日一章');
  await dialog.getByRole('combobox', { name: '项目' }).click();
  await page.getByRole('option', { name: '日更' }).click();
  await dialog.getByLabel('你希望 inkloom 做什么').fill('写今天的一章');
  if (process.env.SHOT) await page.screenshot({ path: `${process.env.SHOT}-form.png` });
  // A minute that is over when the rule is saved means tomorrow.
  await until('a minute that lasts', () => new Date().getSeconds() < 50);
  const now = new Date();
  const time = [now.getHours(), now.getMinutes()]
    .map((part) => `${part}`.padStart(2, '0'))
    .join(':');
  await dialog.getByLabel('每天触发时间').fill(time);
  await dialog.getByRole('button', { name: '保存' }).click();
  await page.getByText(/已启用 · 最近触发/).waitFor();
  if (process.env.SHOT) await page.screenshot({ path: `${process.env.SHOT}-list.png` });
  await page.getByRole('button', { name: '新对话' }).first().click();
  await page.getByText('今天的一章写好了。').waitFor();
});

test('a run that failed can be told to the maker', async () => {
  const { page } = workbench;
  await teachModel(workbench, '写不出来', [{ text: '我先', error: '模型坏了' }]);
  const field = page.getByRole('textbox', { name: '任务指令' });
  await field.click();
  await page.keyboard.type('写不出来');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: '反馈问题' }).click();
  const dialog = page.getByRole('dialog', { name: '上传诊断信息？' });
  await dialog.getByLabel('补充说明（可选）').fill('每次都这样');
  await dialog.getByRole('button', { name: '确认上传' }).click();
  await page.getByRole('button', { name: '已反馈' }).waitFor();
  if (process.env.SHOT) await page.screenshot({ path: `${process.env.SHOT}-feedback.png` });
});
