import {
  cpSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startWorkbench, type Workbench } from './workbench';

let workbench: Workbench;
let outside: string;
let picker: string;

beforeAll(async () => {
  outside = mkdtempSync(join(tmpdir(), 'inkloom-outside-'));
  mkdirSync(join(outside, '旧书', '05-剧本'), { recursive: true });
  writeFileSync(join(outside, '札记.md'), '雨');
  // A picker that chooses the folder when it is asked for one, else the file.
  picker = join(outside, 'picker');
  const script = `#!/bin/sh\ncase "$*" in *--directory*) echo '${outside}/旧书';; *) echo '${outside}/札记.md';; esac\n`;
  writeFileSync(picker, script, { mode: 0o755 });
  workbench = await startWorkbench({ env: { INKLOOM_PICKER: picker } });
});
afterAll(async () => {
  await workbench?.stop();
  rmSync(outside, { recursive: true, force: true, maxRetries: 10 });
});

test('a page keeps works, their files and conversations through the host', async () => {
  const seen = await workbench.page.evaluate(async (folder) => {
    const host = window.quenda;
    if (!host) throw new Error('no bridge');
    const { id } = await host.createProject({ name: '雾渡' });
    await host.writeFile(id, '正文/第一章.md', '夜里的渡口\n');
    await host.copyExternalFiles(id, [`${folder}/札记.md`], '素材');
    const conversation = await host.createConversation(id, { title: '开篇' });
    await host.renameConversation(id, conversation.id, '第一章');
    const opened = await host.openProjectFolder();
    const files = {
      listed: (await host.listFiles(id)).map(({ path }) => path),
      read: (await host.readFile(id, '正文/第一章.md')).content,
      found: await host.searchFiles(id, '渡口'),
      chosen: await host.chooseExternalFiles(),
      missing: await host.readImageDataUrl(id, '没有.png').catch((error) => error.message),
    };
    const change = {
      id: 'c',
      action: 'modify',
      path: '正文/第一章.md',
      previousContent: '夜\n',
      nextContent: '夜里的渡口\n',
      status: 'applied',
    } as const;
    const reverted = await host.revertFileChanges(id, [change]);
    const applied = await host.applyFileChanges(id, [change]);
    const pinned = await host.toggleConversationPin(id, conversation.id, true);
    const conversations = await host.listConversations(id);
    const messages = await host.readConversation(id, conversation.id);
    const records = [await host.readRunEvents(id, 'run'), await host.listProjectArtifacts(id)];
    await host.deleteConversation(id, conversation.id);
    await host.deleteProjectFile(id, '素材');
    const renamed = await host.renameProject(id, '雾渡二稿');
    // The page itself may have made the first, empty project.
    const names = (await host.listProjects()).slice(0, 2).map(({ name }) => name);
    await host.deleteProject(id);
    return {
      ...{ opened, files, reverted, applied, messages, records, names },
      isPinned: pinned.pinnedAt !== undefined,
      titles: conversations.map(({ title }) => title),
      left: await host.listConversations(id).catch((error) => error.message),
      isRenamed: renamed.name === names[0],
      root: (await host.getDataDirectory()).source,
    };
  }, outside);
  expect(seen).toMatchObject({
    opened: { name: '旧书', scene: 'short-drama' },
    files: {
      listed: ['素材', '正文', 'README.md'],
      read: '夜里的渡口\n',
      found: [{ path: '正文/第一章.md', line: 1, preview: '夜里的渡口' }],
      chosen: [{ kind: 'external-file', label: '札记.md' }],
      missing: expect.stringContaining('Image not found: 没有.png'),
    },
    reverted: { reverted: ['正文/第一章.md'], skipped: [] },
    applied: { applied: ['正文/第一章.md'], skipped: [] },
    isPinned: true,
    titles: ['第一章'],
    messages: [],
    records: [[], []],
    names: ['雾渡二稿', '旧书'],
    left: expect.stringContaining('Project not found: 雾渡'),
    isRenamed: true,
    root: 'legacy',
  });
});

test('a conversation opens in which the agent has changed whole novels', async () => {
  const { page, userData } = workbench;
  const ids = await page.evaluate(async () => {
    const host = window.quenda;
    const project = await host?.createProject({ name: '长河' });
    const conversation = await host?.createConversation(project?.id ?? '', { title: '改名' });
    return [project?.id ?? '', conversation?.id ?? ''] as const;
  });
  // The browser takes no single message of more than 100 MB.
  const count = 27_000_000;
  const message = { type: 'message', id: 'm', role: 'user', content: '雾'.repeat(count) };
  const folder = join(userData, '.quenda', 'projects', ids[0], 'conversations');
  writeFileSync(join(folder, `${ids[1]}.jsonl`), `${JSON.stringify(message)}\n`);
  const shown = await page.evaluate(
    async ([projectId, id]) =>
      (await window.quenda?.readConversation(projectId, id))?.map(({ content }) => content.length),
    ids,
  );
  expect(shown).toEqual([count]);
});

test('a folder that cannot be opened says why, and its dialog waits for another try', async () => {
  const { page } = workbench;
  renameSync(picker, `${picker}.away`);
  await page.getByRole('button', { name: '新建项目' }).first().click();
  await page.getByRole('menuitem', { name: '使用现有文件夹' }).click();
  const dialog = page.getByRole('dialog', { name: '打开本地文件夹' });
  const choose = dialog.getByRole('button', { name: '选择文件夹' });
  await choose.click();
  await page
    .getByRole('status')
    .getByText('系统没有文件选择程序，请安装 zenity 后重试。')
    .waitFor();

  renameSync(`${picker}.away`, picker);
  await choose.click();
  await dialog.waitFor({ state: 'detached' });
  await page.getByRole('button', { name: '旧书' }).first().waitFor();
});

test('a work on another disk is found again when its author says that it is the one', async () => {
  const { page } = workbench;
  const moved = join(outside, '新盘', '旧书');
  // To another disk, a folder is copied.
  cpSync(join(outside, '旧书'), moved, { recursive: true });
  rmSync(join(outside, '旧书'), { recursive: true });
  writeFileSync(picker, `#!/bin/sh\necho '${moved}'\n`);
  const places = () =>
    page.evaluate(async () =>
      (await window.quenda?.listProjects())?.map(({ id, folderPath }) => `${id} ${folderPath}`),
    );
  const before = await places();
  const dialog = page.getByRole('dialog', { name: '选中的是「旧书」的文件夹吗？' });
  for (const answer of ['取消', '就是这部作品']) {
    expect(await places()).toEqual(before);
    await page.getByRole('button', { name: '新建项目' }).first().click();
    await page.getByRole('menuitem', { name: '使用现有文件夹' }).click();
    await page.getByRole('button', { name: '选择文件夹' }).click();
    await dialog.getByRole('button', { name: answer }).click();
    await dialog.waitFor({ state: 'detached' });
  }
  const after = before?.map((place) => place.replace(join(outside, '旧书'), moved));
  await expect.poll(async () => (await places())?.sort()).toEqual(after?.sort());
});

test('the arrows reach every conversation of a long list, and the row that has the focus keeps it', async () => {
  const { page, userData } = workbench;
  const id = await page.evaluate(async () => {
    const work = await window.quenda?.createProject({ name: '长谈：我在渡口守夜的那些年' });
    await window.quenda?.createConversation(work?.id ?? '', { title: '开头' });
    return work?.id ?? '';
  });
  const index = join(userData, '.quenda/projects', id, 'conversations/index.json');
  const [first] = JSON.parse(readFileSync(index, 'utf8'));
  const titles = Array.from({ length: 200 }, (_, at) => `第${at + 1}次商量`);
  const updatedAt = (at: number) => new Date(Date.now() - at * 60_000).toISOString();
  const records = titles.map((title, at) => ({
    ...first,
    id: `talk-${at}`,
    title,
    updatedAt: updatedAt(at),
  }));
  writeFileSync(index, JSON.stringify(records));
  await page.reload();

  const work = page.locator('.side-project', { hasText: '长谈' });
  // Beside its buttons too, a long name begins with what it is known by.
  await work.locator('.side-row').first().hover();
  const beginning = await work.locator('.name > .cut').first().boundingBox();
  expect(beginning?.width).toBeGreaterThan(40);
  await work.getByRole('button', { name: '展开显示' }).click();
  expect(await work.locator('.side-sub').count()).toBeLessThan(100);
  const focused = () => page.evaluate(() => document.activeElement?.textContent);
  await work.getByRole('button', { name: titles[0], exact: true }).focus();
  for (const title of titles.slice(1, 60)) {
    await page.keyboard.press('ArrowDown');
    expect(await focused()).toBe(title);
  }
  await page.locator('.side-list').evaluate((list) => list.scrollTo(0, list.scrollHeight));
  await work.getByRole('button', { name: titles[190] }).waitFor();
  expect(await focused()).toBe(titles[59]);
  for (const key of ['ArrowRight', 'ArrowDown']) await page.keyboard.press(key);
  expect(await focused()).toBe(titles[60]);
});
