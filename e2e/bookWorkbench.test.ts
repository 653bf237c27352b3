import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { runCommand, teachModel, waitFor } from './conversation';
import { signIn } from './signIn';
import { startWorkbench, until, type Workbench } from './workbench';

const userData = mkdtempSync(join(tmpdir(), 'inkloom-window-'));
let workbench: Workbench;

afterAll(async () => {
  await workbench?.stop();
  rmSync(userData, { recursive: true, force: true, maxRetries: 10 });
});

const modules = ['剧情库', '角色与势力库', '力量与战斗', '世界观', '赛道特色', '文风DNA', '立项'];

/** Lays out what an agent has written; it only copies it to its place. */
function prepare(name: string, files: Readonly<Record<string, string>>): string {
  for (const [path, text] of Object.entries(files)) {
    const file = join(userData, 'written', name, path);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, text);
  }
  const library = join(userData, 'quenda-workspace', 'book-deconstruction', '北岭旧案');
  return `cp -r '${join(userData, 'written', name)}' '${library}/'`;
}

/** Goes to a control with the Tab key and presses it. Whatever came before has left the focus somewhere. */
async function enter(name: string, key = 'Enter'): Promise<void> {
  const { page } = workbench;
  const focused = () =>
    page.evaluate(() => {
      const { activeElement: control, body } = document;
      return control === body ? '' : control?.ariaLabel || control?.textContent || '?';
    });
  await expect.poll(focused, { message: `before ${name}` }).not.toBe('');
  await until(name, async () => {
    if ((await focused()).startsWith(name)) return true;
    await page.keyboard.press('Tab');
  });
  await page.keyboard.press(key);
}

const batches = (...starts: readonly number[]) =>
  Object.fromEntries(
    starts.flatMap((from) => {
      const flag = { batchId: `${from}`, status: 'passed', chaptersCovered: [from, from + 29] };
      const place = `_temp/batches/${from}`;
      return [
        [`${place}.md`, `# ${from}`],
        [`${place}.批次完成标志.json`, JSON.stringify(flag)],
      ];
    }),
  );

test('an author takes a book apart, goes on after a stop, and brings what came of it into a work', async () => {
  const texts = [1, 41, 81].map((from, index) => {
    const chapter = (_: unknown, i: number) =>
      `第${from + i}章 灯\n雾散了，他看见第${from + i}盏灯。`;
    const path = join(userData, `第${index + 1}卷.txt`);
    writeFileSync(path, Array.from({ length: 40 }, chapter).join('\n'));
    return path;
  });
  const picker = join(userData, 'picker');
  // Some systems name the file first that was clicked last.
  const chosen = texts.toReversed().map((path) => `'${path}'`);
  writeFileSync(picker, `#!/bin/sh\nprintf '%s\\n' ${chosen.join(' ')}\n`, { mode: 0o755 });
  const env = { INKLOOM_SERVICE_CONTROL: '1', INKLOOM_PICKER: picker };
  workbench = await startWorkbench({ userData, env });
  await signIn(workbench);
  const { page } = workbench;
  const press = (name: string | RegExp) => page.getByRole('button', { name }).click();
  const openBooks = () => page.locator('.side-row[title="拆书"]').click();

  await press('AI工具箱');
  await openBooks();
  await press('创建拆书项目');
  await page.getByLabel('参考书名称').fill('北岭旧案');
  await page.keyboard.press('Enter');
  await enter('上传新的 TXT');
  await enter('选择本地 TXT 文件');
  await page.getByText('已选 3 个 TXT').waitFor();
  await enter('添加 TXT');
  await enter('世界观', 'Space');
  await enter('全部 120 章');
  await enter('原文 · 3');
  await enter('移动 第1卷.txt', 'Alt+ArrowDown');
  const topVolume = page.getByRole('button', { name: /^移动/ }).first();
  await expect.poll(() => topVolume.getAttribute('aria-label')).toBe('移动 第2卷.txt');
  await page.keyboard.press('Alt+ArrowUp');
  await expect.poll(() => topVolume.getAttribute('aria-label')).toBe('移动 第1卷.txt');

  const first = prepare('V1-ch001-120', batches(1, 31));
  await teachModel(workbench, '根据拆书配置', [
    { tools: [runCommand(first)] },
    ...waitFor('sleep 600'),
  ]);
  await enter('开始拆解 · 第 1–120 章');
  const progress = page.getByRole('progressbar', { name: '拆解进度' });
  await expect.poll(() => progress.getAttribute('aria-valuenow')).toBe('43');
  await press('自动化');
  await openBooks();
  await expect.poll(() => progress.getAttribute('aria-valuenow')).toBe('43');
  await enter('停止任务');
  await page.getByRole('dialog').waitFor();
  await enter('停止');
  await page.getByText('批次 2/4').waitFor();

  const files = modules.flatMap((module) => [1, 2, 3, 4, 5].map((n) => `${module}/第${n}篇.md`));
  const texted = [...files, '索引.md', '爽点.md', 'CHANGELOG.md', '_log/运行日志.md'].map(
    (path) => [
      path,
      `# ${path}\n\n> 来源：第 61 章｜置信：高\n\n见[剧情](./剧情库/第2篇.md)。<b onclick="x">雾</b>`,
    ],
  );
  const second = prepare('V2-ch001-120', {
    ...batches(61, 91),
    ...Object.fromEntries(texted),
    '_meta/templates.json': '{}',
  });
  await teachModel(workbench, '根据拆书配置', [
    { tools: [runCommand(second)] },
    { text: '拆完了。' },
  ]);
  await enter('继续拆剩余章节');
  await page.getByText('少 2 批', { exact: true }).waitFor();
  await enter('开始拆解 · 第 1–120 章');
  await page.getByRole('heading', { name: '《北岭旧案》拆解报告' }).waitFor();
  await page.getByText('本次成品 · 40').waitFor();
  await page.getByText('4/4 批完成').waitFor();
  await page.getByRole('region', { name: '拆解完成度' }).waitFor();

  await enter('查看成品文件');
  await enter('打开《北岭旧案》的完整浏览');
  await page.getByRole('heading', { name: '索引.md' }).waitFor();
  await enter('剧情');
  await page.getByText('V2-ch001-120/剧情库/第2篇.md').waitFor();

  await enter('导入写作项目');
  await enter('剧情库 · 选择本组');
  for (const name of ['_log/运行日志.md', '爽点.md', '索引.md']) await enter(name, 'Space');
  await enter('导入所选');
  await page.getByText(/已导入 8 份到/).waitFor();
  const folder = await page.evaluate(
    async () => (await window.quenda?.listProjects())?.[0]?.folderPath,
  );
  const copies = readdirSync(join(`${folder}`, '拆书参考'), { recursive: true }).map(String);
  expect(copies.filter((path) => path.endsWith('.md'))).toHaveLength(8);
  const index = copies.find((path) => path.endsWith('索引.md')) ?? '';
  expect(copies).toContain(join(dirname(index), '剧情库', '第2篇.md'));
});
