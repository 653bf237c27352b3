import { existsSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Locator } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { writeDocuments } from './sampleWorks';
import { startWorkbench, until, type Workbench } from './workbench';

const CHAPTER = '正文/第一章.md';
const OTHER = '正文/第二章.md';
const SCRIPT = '正文/第三集.md';

const userData = mkdtempSync(join(tmpdir(), 'inkloom-window-'));
let workbench: Workbench;
let folder: string;
let projectId: string;

const onDisk = (path = CHAPTER) => readFileSync(join(folder, path), 'utf8');
/** The agent writes to the folder as any program does. */
const agentWrites = (text: string, path = CHAPTER) => writeFileSync(join(folder, path), text);
const saved = (text: string, path = CHAPTER) =>
  until(`“${text}” in ${path}`, () => onDisk(path) === text);

const button = (name: string) => workbench.page.getByRole('button', { name, exact: true });
const chip = (text: string) => workbench.page.locator('.file-chip', { hasText: text });

const isPressed = (place: Locator) =>
  place.click({ timeout: 2000 }).then(
    () => true,
    () => false,
  );

async function open(path: string) {
  const { page } = workbench;
  const expand = page.getByRole('button', { name: '展开右侧面板' });
  if (await expand.isVisible()) await expand.click();
  const row = (title: string) => page.locator(`.tree-row[title="${title}"]`);
  const closed = page.locator('.tree-row[title="正文"][aria-expanded="false"]');
  // The list and its folder may come by themselves, and a press at that moment takes them away again.
  await until(`the press on ${path}`, async () => {
    if ((await row(path).isVisible()) && (await isPressed(row(path)))) return true;
    for (const way of [button('显示文件列表'), closed]) {
      if (await way.isVisible()) await isPressed(way);
    }
    return false;
  });
  await page.locator('.crumbs b', { hasText: path }).waitFor();
}

/** Opens a chapter as plain text, with the caret at its end. */
async function write(path = CHAPTER) {
  const { page } = workbench;
  await open(path);
  await button('查看预览').click();
  await button('查看源码').click();
  const area = page.getByRole('textbox', { name: path });
  await area.focus();
  await page.keyboard.press('Control+End');
  return area;
}

beforeAll(async () => {
  workbench = await startWorkbench({ userData });
  [folder, projectId] = await workbench.page.evaluate(async () => {
    const { quenda } = window;
    if (!quenda) throw new Error('no bridge');
    await quenda.createProject({ name: '别的作品' });
    const project = await quenda.createProject({ name: '雾渡' });
    await quenda.writeFile(project.id, '正文/第一章.md', '雾。');
    await quenda.writeFile(project.id, '正文/第二章.md', '船。');
    await quenda.writeFile(project.id, '正文/第三章 失火.md', '火。');
    await quenda.createConversation(project.id, { title: '第一次谈' });
    await quenda.createConversation(project.id, { title: '第二次谈' });
    return [project.folderPath, project.id] as const;
  });
  await workbench.page.reload();
  await workbench.page.waitForFunction(() => !document.getElementById('boot'));
});
afterAll(async () => {
  await workbench?.stop();
  rmSync(userData, { recursive: true, force: true, maxRetries: 10 });
});
beforeEach(async () => {
  // Words that the window does not know to be saved yet would be saved once more, over these texts.
  await until('the end of the last save', () =>
    workbench.page.evaluate(
      async (id) => (await window.quenda?.readDrafts(id, 'document'))?.length === 0,
      projectId,
    ),
  );
  agentWrites('雾。');
  agentWrites('船。', OTHER);
});

test('the agent writes to the chapter that the author is typing into', async () => {
  const { page } = workbench;
  const area = await write();
  const shows = (text: string) => expect.poll(() => area.inputValue()).toBe(text);
  agentWrites('雾淡。');
  await shows('雾淡。');
  agentWrites('雾。');
  await shows('雾。');
  agentWrites('雾起。\n船来。\n灯灭。');
  await shows('雾起。\n船来。\n灯灭。');
  await area.evaluate((field: HTMLTextAreaElement) => field.setSelectionRange(5, 5));
  agentWrites('雾从河上起来。\n船来。\n灯还亮着。');
  await shows('雾从河上起来。\n船来。\n灯还亮着。');
  await page.keyboard.insertText('又');
  await saved('雾从河上起来。\n船又来。\n灯还亮着。');
  agentWrites('雾。');
  await shows('雾。');
  await page.keyboard.press('Control+End');
  await page.keyboard.insertText('他说。');
  agentWrites('雾浓。');
  await chip('磁盘文件已更新').waitFor();
  expect(onDisk()).toBe('雾浓。');
  expect(await area.inputValue()).toBe('雾。他说。');
  await button('载入').click();
  await shows('雾浓。');
  await area.press('Control+z');
  await shows('雾。他说。');
  // It is asked about anew: another chapter may have come to this place.
  await chip('磁盘文件已更新').waitFor();
  await area.press('Control+z');
  await shows('雾。');
  await chip('待保存').waitFor();
  expect(onDisk()).toBe('雾浓。');
  for (const _ of '12') await area.press('Control+Shift+z');
  await shows('雾浓。');
  await chip('已自动保存').waitFor();

  await page.keyboard.press('Control+End');
  await area.press('Control+End');
  await page.keyboard.insertText('她说。');
  agentWrites('雾散。');
  await chip('磁盘文件已更新').waitFor();
  await page.keyboard.press('Control+s');
  await page.getByText(`文件已保存：${CHAPTER}`).waitFor();
  expect(onDisk()).toBe('雾浓。她说。');
  // Who saves by key writes on.
  await page.keyboard.insertText('桨响。');
  await saved('雾浓。她说。桨响。');
  await chip('已自动保存').waitFor();

  // So does who decides by mouse.
  await page.keyboard.insertText('灯灭。');
  agentWrites('雾聚。');
  await chip('磁盘文件已更新').waitFor();
  await chip('待保存').waitFor();
  await button('保留我的').click();
  await page.keyboard.insertText('船来。');
  await saved('雾浓。她说。桨响。灯灭。船来。');
});

test('the line being written stays where it is, and selected, while the agent writes above and below', async () => {
  const { page } = workbench;
  const days = Array.from({ length: 120 }, (_, i) => `第${i}天，雾从河面上漫过来。`);
  const more = ['船', '来', '了', '灯', '亮', '了'];
  const chapterOf = (...paragraphs: readonly string[]) => `${paragraphs.join('\n\n')}\n`;
  agentWrites(chapterOf(...days));
  const area = await write();
  const shows = (text: string) => expect.poll(() => area.inputValue()).toBe(text);
  await shows(chapterOf(...days));
  await area.evaluate((field: HTMLTextAreaElement) => {
    const start = field.value.indexOf('第70天');
    field.setSelectionRange(start, start + 4);
    field.scrollTop = field.scrollHeight / 2;
  });
  const look = () =>
    area.evaluate((field: HTMLTextAreaElement) => [
      field.value.slice(field.selectionStart, field.selectionEnd),
      field.scrollHeight - field.scrollTop,
    ]);
  const before = await look();
  agentWrites(chapterOf(...more, ...days));
  await shows(chapterOf(...more, ...days));
  expect(await look()).toEqual(before);

  await button('查看预览').click();
  const line = page.locator('.ProseMirror > p', { hasText: '第70天' });
  await line.click();
  const heightOf = async () => (await line.boundingBox())?.y ?? 0;
  const height = await heightOf();
  agentWrites(chapterOf(...more, ...more, ...days.slice(0, 20), '钟响。', ...days.slice(21), '完'));
  await page.locator('.ProseMirror > p', { hasText: '完' }).waitFor();
  expect(await heightOf()).toBeCloseTo(height, 0);
  await button('查看源码').click();
});

test('undo takes back what the author typed beside the agent, and nothing that it wrote', async () => {
  const { page } = workbench;
  const area = await write();
  const shows = (text: string) => expect.poll(() => area.inputValue()).toBe(text);
  agentWrites('雾浓。\n灯亮。');
  await shows('雾浓。\n灯亮。');
  await area.press('Control+End');
  await page.keyboard.insertText('钟响。');
  agentWrites('雾散。\n船来。\n灯亮。');
  await shows('雾散。\n船来。\n灯亮。钟响。');
  await area.press('Control+z');
  await saved('雾散。\n船来。\n灯亮。');
  await area.press('Control+Shift+z');
  await saved('雾散。\n船来。\n灯亮。钟响。');
  const choose = (action: string) =>
    page.evaluate((name) => window.quenda?.executeAppMenuAction(name), action);
  await choose('undo');
  await saved('雾散。\n船来。\n灯亮。');
  await choose('redo');
  await saved('雾散。\n船来。\n灯亮。钟响。');
  // With the caret in the composer, none of it is meant.
  for (const _ of '12') await page.locator('.composer-field').press('Control+z');
  expect(await area.inputValue()).toBe('雾散。\n船来。\n灯亮。钟响。');
});

test('whoever writes in a plain text writes on when it is made Markdown', async () => {
  const { page } = workbench;
  const [notes, chapter] = ['正文/随笔.txt', '正文/随笔.md'];
  agentWrites('雨。', notes);
  await open(notes);
  await page.getByRole('textbox', { name: notes }).press('Control+End');
  renameSync(join(folder, notes), join(folder, chapter));
  await page.locator('.crumbs b', { hasText: chapter }).waitFor();
  await page.keyboard.insertText('停了。');
  await saved('雨。停了。', chapter);
  rmSync(join(folder, chapter));
});

test('a link in a document leads to its heading or note, and one to a missing file nowhere', async () => {
  const { page } = workbench;
  const much = '雾从河面上漫过来。\n\n'.repeat(60);
  const links = '[往下](#第二节)，[没有的](第九章.md)，有注[^注]。';
  agentWrites(`${links}\n\n${much}## 第二节\n\n${much}[^注]: 灯是铜的。\n`, OTHER);
  await open(OTHER);
  const isInView = (text: string) =>
    page.getByText(text).evaluate((place) => {
      const { top, bottom } = place.getBoundingClientRect();
      return top > 0 && bottom < innerHeight;
    });
  const tabs = await page.getByRole('tab').count();
  await page.getByRole('link', { name: '没有的' }).click();
  await page.getByRole('dialog', { name: '打开文件失败' }).waitFor();
  await button('知道了').click();
  expect(await page.getByRole('tab').count()).toBe(tabs);

  const footnote = page.getByRole('link', { name: '1', exact: true });
  await footnote.click();
  await expect.poll(() => isInView('灯是铜的。')).toBe(true);
  await page.getByRole('link', { name: '回到正文' }).click();
  await expect.poll(() => footnote.isVisible()).toBe(true);
  await page.getByRole('link', { name: '往下' }).click();
  await expect.poll(() => isInView('第二节')).toBe(true);
});

test('a link to a chapter with a blank in its name opens it, from the page that is read and the one that is written on', async () => {
  const { page } = workbench;
  // Agents name files from the top of the work on.
  agentWrites('见[失火](正文/第三章 失火.md)。\n', OTHER);
  const isOpen = () => page.locator('.crumbs b', { hasText: '正文/第三章 失火.md' }).waitFor();
  await open(OTHER);
  const link = page.getByRole('link', { name: '失火', exact: true });
  await link.click();
  await isOpen();
  await open(OTHER);
  await button('退出阅读视图').click();
  await link.click();
  await link.hover();
  await page.getByRole('link', { name: '正文/第三章 失火.md' }).click();
  await isOpen();
});

test('a chapter that was emptied and saved comes back by undo, also after another one was open', async () => {
  const { page } = workbench;
  const text = '雾从河面上漫过来。\r\n\r\n洛恩数到第七个，灯灭了。\r\n';
  agentWrites(text);
  const area = await write();
  await expect.poll(() => area.inputValue()).toContain('灯灭了');
  await page.keyboard.press('Control+a');
  await page.keyboard.insertText('误');
  await saved('误');
  await open(OTHER);
  await write();
  await area.press('Control+z');
  await saved(text);
});

test('whoever looked something up in another chapter types on where they stood', async () => {
  const { page } = workbench;
  agentWrites('雾起。\n\n船来了。\n', OTHER);
  await open(OTHER);
  await button('退出阅读视图').click();
  await page.locator('.ProseMirror p', { hasText: '雾起' }).click();
  await page.keyboard.press('End');
  await open(CHAPTER);
  await open(OTHER);
  await button('退出阅读视图').click();
  await page.locator('.ProseMirror:focus').waitFor();
  await page.keyboard.insertText('灯灭了。');
  await saved('雾起。灯灭了。\n\n船来了。\n', OTHER);
  await open(CHAPTER);
});

test('a selected passage goes to the message, with its place in the file', async () => {
  const { page } = workbench;
  agentWrites('# 第一章\n\n雾起。\n\n**船来**了。\n', OTHER);
  await open(OTHER);
  await button('退出阅读视图').click();
  await button('放大预览').click();
  // The chapter may have stood there before the agent wrote to it.
  await page.locator('.ProseMirror p', { hasText: '雾起' }).click({ clickCount: 3 });
  await button('评论到对话').click();
  const comment = page.getByRole('textbox', { name: '评论到对话' });
  await comment.waitFor();
  await page.keyboard.type('再短一半');
  // Whoever looks something up meanwhile finds the comment as it was.
  await page.locator('.ProseMirror h1').click();
  await comment.press('Enter');
  await page.getByText('第二章.md L3').waitFor();
  expect(await page.locator('.select-bar').count()).toBe(0);
  // The message is in sight again.
  await button('放大预览').waitFor();
});

test('a phrase that is dragged moves within its chapter, and is copied into the message', async () => {
  const { page } = workbench;
  agentWrites('# 第二章\n\n雾起。船来了。\n', OTHER);
  // It may still stand in its editor.
  await open(CHAPTER);
  await open(OTHER);
  await button('退出阅读视图').click();
  const line = page.locator('.ProseMirror p').first();
  const message = page.getByRole('textbox', { name: '任务指令' });
  const dragTo = async (place: Locator) => {
    // The editor hears of a selection a moment after it was made.
    await page.evaluate(() => new Promise(requestAnimationFrame));
    const from = await page.evaluate(() =>
      getSelection()?.getRangeAt(0).getBoundingClientRect().toJSON(),
    );
    const to = await place.boundingBox();
    if (!to) throw new Error('There is nowhere to drag to.');
    const [x, y] = [from.x + from.width / 2, from.y + from.height / 2];
    await page.mouse.move(x, y);
    await page.mouse.down();
    // A drag begins with a small step.
    await page.mouse.move(x + 4, y);
    await page.mouse.move(to.x + to.width - 5, to.y + to.height / 2, { steps: 5 });
    await page.mouse.up();
  };
  await line.click();
  await page.keyboard.press('Home');
  for (const _ of '雾起。') await page.keyboard.press('Shift+ArrowRight');
  await dragTo(line);
  await expect.poll(() => line.innerText()).toBe('船来了。雾起。');
  for (const _ of '雾起。') await page.keyboard.press('Shift+ArrowLeft');
  await dragTo(message);
  await expect.poll(() => message.innerText()).toBe('雾起。');
  await message.fill('');
  await saved('# 第二章\n\n船来了。雾起。\n', OTHER);
});

test('a chapter that is copied from its page is the text that stands there, with its scenes', async () => {
  const { page } = workbench;
  agentWrites(
    '# 第二章\n\n　　**雾**起\\~。\n船来。\n\n\n三天以后。\n\n3. 力量\n4. 智力\n   - 记忆\n',
    OTHER,
  );
  // It may still stand in its editor.
  await open(CHAPTER);
  await open(OTHER);
  await page.locator('article').getByText('三天以后').waitFor();
  const copy = () =>
    page.evaluate(() => {
      const clipboardData = new DataTransfer();
      const event = new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true });
      getSelection()?.focusNode?.dispatchEvent(event);
      return clipboardData.getData('text/plain');
    });
  for (const isClicked of [true, false, true]) {
    if (isClicked) await page.locator('article').getByText('三天以后').click();
    await page.keyboard.press('Control+a');
    expect(await copy()).toBe(
      '第二章\n\n　　雾起~。\n船来。\n\n\n三天以后。\n\n3. 力量\n4. 智力\n• 记忆',
    );
  }
  // A paragraph, and the last line of one.
  for (const words of ['三天以后。', '船来。']) {
    const paragraph = page.locator('article p', { hasText: words });
    const { height = 0 } = (await paragraph.boundingBox()) ?? {};
    await paragraph.click({ position: { x: 5, y: height - 5 }, clickCount: 3 });
    expect(await page.evaluate(() => getSelection()?.toString())).toBe(words);
  }
  await page.evaluate(() => {
    const words = document.querySelector('article > section p')?.lastChild as Text;
    getSelection()?.setBaseAndExtent(words, 1, words, words.length - 1);
  });
  expect(await copy()).toBe('~。\n船来');

  // A script without a heading has the name of its file above it, which no platform is to get.
  agentWrites('▲船靠岸。\n\n林晚：走。\n', SCRIPT);
  await open(SCRIPT);
  await page.locator('article').getByText('船靠岸').click();
  await page.keyboard.press('Control+a');
  expect(await copy()).toBe('▲船靠岸。\n\n林晚：走。');
});

test('words from the middle of one of three thousand chapters are found, and their line is shown', async () => {
  const { page } = workbench;
  const paragraphs = '雾从河面上漫过来，桥那头有人喊他的名字。\n\n'.repeat(40);
  const chapters = Array.from({ length: 3000 }, (_, index) => {
    const words = index === 1710 ? '他把**铜钥匙**放进河里。\n\n' : '';
    return [`终稿/第${index + 1}章.md`, `# 渡口\n\n${paragraphs}${words}${paragraphs}`];
  });
  const wholeBook = '他把铜钥匙放进河里。\n'.repeat(40_000);
  await writeDocuments(folder, { ...Object.fromEntries(chapters), '终稿/全本.txt': wholeBook });
  await open(CHAPTER);

  const filter = page.getByRole('textbox', { name: '筛选文件' });
  const hit = page.locator('.tree-row', { hasText: '第1711章.md' });
  await filter.fill('');
  await filter.focus();
  const keys = await page.context().newCDPSession(page);
  await keys.send('Input.imeSetComposition', {
    text: 'tong yao shi',
    selectionStart: 12,
    selectionEnd: 12,
  });
  // This one chooses the words of the input method.
  await page.keyboard.press('Enter');
  await keys.send('Input.insertText', { text: '铜钥匙' });
  await page.getByRole('button', { name: '在内容中查找「铜钥匙」' }).waitFor();
  await page.keyboard.press('Enter');
  await page.getByText('内容中找到 1 处；1 个文件超过 1 MB，没有查找').waitFor();

  const line = page.locator('.file-scroll p', { hasText: '铜钥匙' });
  const isInSight = () =>
    line.evaluate((element) => {
      const { top, bottom } = element.getBoundingClientRect();
      const view = element.closest('.file-scroll')?.getBoundingClientRect();
      return view !== undefined && top > view.top && bottom < view.bottom;
    });
  await hit.click();
  await expect.poll(isInSight).toBe(true);
  // Also where the author has been at another place of the chapter.
  await page.locator('.file-scroll').evaluate((element) => element.scrollTo(0, 100));
  await expect.poll(isInSight).toBe(false);
  await filter.fill('');
  await open(CHAPTER);
  await filter.fill('钥匙');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await hit.click();
  await expect.poll(isInSight).toBe(true);
  // A press into the text hides the tree, and its lines get longer.
  const width = () => line.evaluate((element) => element.clientWidth);
  const before = await width();
  await page.locator('.file-scroll').click({ position: { x: 60, y: 300 } });
  await expect.poll(width).toBeGreaterThan(before);
  await expect.poll(isInSight).toBe(true);

  await button('显示文件列表').click();
  await filter.fill('');
  rmSync(join(folder, '终稿'), { recursive: true });
});

test('a passage stays where it is when its reader begins to write, and on the way back', async () => {
  const { page } = workbench;
  const nights = Array.from({ length: 60 }, (_, night) => `第${night}夜，${'雾来了。'.repeat(40)}`);
  agentWrites(`# 渡口\n\n- 桥\n  - 灯\n\n${nights.join('\n\n')}`, OTHER);
  await open(OTHER);
  const line = page.locator('.file-scroll p', { hasText: '第30夜' });
  const width = () => line.evaluate((element) => element.clientWidth);
  const besideTree = await width();
  await line.click();
  await expect.poll(width).toBeGreaterThan(besideTree);
  const top = () => line.evaluate((element) => element.getBoundingClientRect().top);
  const before = await top();
  for (const name of ['退出阅读视图', '阅读视图']) {
    await button(name).click();
    await expect.poll(async () => Math.abs((await top()) - before)).toBeLessThan(2);
  }
  // The next key turns the page, and does not press the switch again.
  await page.keyboard.press('Space');
  await expect.poll(top).toBeLessThan(before - 100);
  await page.keyboard.press('Shift+Space');
  await expect.poll(async () => Math.abs((await top()) - before)).toBeLessThan(2);
  await button('显示文件列表').press('Tab');
  await page.locator('.file-scroll:focus').waitFor();

  // A dialog hides the tree as well, and its lines get longer behind it.
  await button('显示文件列表').click();
  await expect.poll(width).toBe(besideTree);
  await button('搜索').click();
  await expect.poll(width).toBeGreaterThan(besideTree);
  await expect.poll(async () => Math.abs((await top()) - before)).toBeLessThan(100);
  await page.keyboard.press('Escape');
});

test('a line that was found is there for whoever begins to write, though the tree goes', async () => {
  const { page } = workbench;
  // The page that is read has so long a text in several sections.
  const much = '雾从河面上漫过来，桥那头有人喊他的名字，他没有回头。\n\n灯灭了。\n\n'.repeat(600);
  agentWrites(`# 渡口\n\n${much}铜钥匙沉了。\n\n${'船来了。\n\n'.repeat(80)}`, OTHER);
  await open(CHAPTER);
  const filter = page.getByRole('textbox', { name: '筛选文件' });
  await filter.fill('铜钥匙');
  await filter.press('Enter');
  await page.locator('.tree-row', { hasText: '第二章.md' }).click();
  const line = page.locator('.file-scroll p', { hasText: '铜钥匙' });
  const fromMiddle = () =>
    line.evaluate((element) => {
      const view = element.closest('.file-scroll')?.getBoundingClientRect();
      const { top } = element.getBoundingClientRect();
      return view ? Math.abs(top - view.top - view.height / 2) : Number.NaN;
    });
  await expect.poll(fromMiddle).toBeLessThan(60);
  await button('退出阅读视图').click();
  await page.locator('.ProseMirror').waitFor();
  await expect.poll(fromMiddle).toBeLessThan(60);
  // Nor does a menu that gives the focus back to the text on the way to its dialog.
  await line.click();
  await sidebarRow('雾渡').hover();
  await sidebarRow('雾渡').getByRole('button', { name: '项目操作' }).click();
  await page.getByRole('menuitem', { name: '重命名' }).click();
  await page.getByRole('dialog').getByRole('textbox').waitFor();
  await page.keyboard.press('Escape');
  await page.locator('.ProseMirror:focus').waitFor();
  expect(await fromMiddle()).toBeLessThan(60);
  await button('显示文件列表').click();
  await filter.fill('');
  await open(CHAPTER);
});

test('what is gone soon after a dialog gave it the focus leaves that to what stands beside it', async () => {
  const { page } = workbench;
  agentWrites('灯。', '正文/第三章.md');
  await open('正文/第三章.md');
  const row = page.locator('.tree-row[title="正文/第三章.md"]');
  await row.focus();
  await page.keyboard.press('Control+Comma');
  await page.getByRole('dialog', { name: '设置' }).waitFor();
  await page.keyboard.press('Escape');
  await expect.poll(() => row.evaluate((one) => one === document.activeElement)).toBe(true);
  rmSync(join(folder, '正文/第三章.md'));
  await row.waitFor({ state: 'detached' });
  await page.locator('.tree-row:focus').waitFor();
});

test('what stands beside a passage hides no letter of it, and lies inside the panel', async () => {
  const { page } = workbench;
  agentWrites('雾从河面上漫过来。\n\n'.repeat(60), OTHER);
  await open(OTHER);
  await button('退出阅读视图').click();
  await page.locator('.ProseMirror p').first().click();
  await button('显示文件列表').waitFor();
  const panel = await page.locator('.file-body').boundingBox();
  const bottom = (panel?.y ?? 0) + (panel?.height ?? 0);
  const paragraphs = await page.locator('.ProseMirror p').all();
  const boxes = await Promise.all(paragraphs.map((paragraph) => paragraph.boundingBox()));
  const last = boxes.findLast((box) => box && box.y + box.height < bottom);
  if (!last) throw new Error('no paragraph');
  // Each click of the three finds the passage, and not what the one before has called up.
  for (const clickCount of [1, 2, 3]) {
    await page.mouse.click(last.x + 60, last.y + last.height / 2, { clickCount });
    await page.waitForTimeout(100);
  }
  const toolbar = await page.locator('.select-bar').boundingBox();
  expect((toolbar?.y ?? bottom) + (toolbar?.height ?? 0)).toBeLessThanOrEqual(last.y);
  expect(await page.evaluate(() => getSelection()?.toString())).toBe('雾从河面上漫过来。');
  const handle = await page.locator('.milkdown-block-handle').boundingBox();
  expect(handle?.x).toBeGreaterThanOrEqual(panel?.x ?? 0);
});

test('a file deleted from the tree is gone from the disk and from its tab', async () => {
  const { page } = workbench;
  agentWrites('废稿', '正文/废稿.md');
  await open('正文/废稿.md');
  await page.locator('.tree-row[title="正文/废稿.md"]').click({ button: 'right' });
  await page.getByRole('menuitem', { name: '删除' }).click();
  await page.getByRole('dialog').getByRole('button', { name: '删除' }).click();
  await page.getByText('已删除文件「废稿.md」').waitFor();
  expect(existsSync(join(folder, '正文/废稿.md'))).toBe(false);
  // The keyboard goes on with what stands beside it.
  await page.locator('.tree-row:focus').waitFor();
  await page.getByText('选择一个文件进行预览或编辑。').waitFor();
});

test('the last letters are there whichever way the author turns next', async () => {
  const { page } = workbench;
  await open(CHAPTER);
  await button('退出阅读视图').click();
  await page.locator('.ProseMirror p').click();
  await page.keyboard.press('End');
  await page.keyboard.insertText('起了。');
  await button('查看源码').click();
  const area = page.getByRole('textbox', { name: CHAPTER });
  expect(await area.inputValue()).toBe('雾。起了。');
  await area.focus();
  await page.keyboard.press('Control+End');
  await page.keyboard.insertText('散了。');
  await sidebarRow('skill市场').click();
  await saved('雾。起了。散了。');
  await sidebarRow('第一次谈').click();
});

async function openFilesTab() {
  await button('新建标签页').click();
  await workbench.page.getByRole('menuitem', { name: '文件' }).click();
}

const sidebarRow = (name: string) => workbench.page.locator('.side-row', { hasText: name }).first();

test.each([
  ['another file', () => open(OTHER)],
  ['a new tab', openFilesTab],
  ['no tab', () => workbench.page.locator('[aria-selected="true"] + [title="关闭标签页"]').click()],
  ['another conversation', () => sidebarRow('第二次谈').click()],
  ['another project', () => sidebarRow('别的作品').click()],
])('at once after the last letter there is %s, and it is in the file', async (_what, turn) => {
  await write();
  await workbench.page.keyboard.insertText('起了。');
  await turn();
  await saved('雾。起了。');
  expect(onDisk(OTHER)).toBe('船。');
});

test('the program ends at once after the last letter, and begins with it', async () => {
  const { page } = workbench;
  await sidebarRow('第一次谈').click();
  agentWrites(Array.from({ length: 60 }, (_, index) => `第${index}声。`).join('\n\n'), OTHER);
  await open(OTHER);
  await page.getByText('第59声。').scrollIntoViewIfNeeded();
  await open(CHAPTER);
  await button('退出阅读视图').click();
  await page.locator('.ProseMirror p').click();
  await page.keyboard.press('End');
  await page.keyboard.insertText('散了。');
  workbench.process.kill('SIGTERM');
  await until('the end', () => workbench.process.exitCode !== null);

  workbench = await startWorkbench({ userData });
  await open(CHAPTER);
  await workbench.page.getByText('雾。散了。').waitFor();
  await saved('雾。散了。');
  await open(OTHER);
  const last = workbench.page.getByText('第59声。');
  await expect.poll(async () => (await last.boundingBox())?.y).toBeLessThan(1000);
});
