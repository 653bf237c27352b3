import type { Browser, Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import documents from './documents.json';
import { startEditorPage } from './editorPage';
import edits from './edits.json';

let browser: Browser;
let page: Page;

beforeAll(async () => {
  const started = await startEditorPage();
  browser = started.browser;
  page = await started.open();
});
afterAll(() => browser?.close());

const open = (text: string) => page.evaluate((source) => editorPage.open(source), text);
const text = () => page.evaluate(() => editorPage.text());

/** Puts the caret behind the first letter of the last or the first text there is. */
const placeCaret = (where: 'first' | 'last') =>
  page.evaluate(async (at) => {
    const editor = document.querySelector<HTMLElement>('.ProseMirror');
    editor?.focus();
    // The editor puts its own caret back once it has the focus, and learns of another a moment later.
    const settled = () => new Promise((resolve) => setTimeout(resolve, 30));
    await settled();
    const texts: Node[] = [];
    const walker = document.createTreeWalker(editor as Node, NodeFilter.SHOW_TEXT, (node) =>
      node.parentElement?.closest('[contenteditable="false"], .cm-editor, [data-type="html"]')
        ? NodeFilter.FILTER_REJECT
        : NodeFilter.FILTER_ACCEPT,
    );
    while (walker.nextNode())
      if (walker.currentNode.textContent?.trim()) texts.push(walker.currentNode);
    const node = texts.at(at === 'first' ? 0 : -1);
    if (!node) return false;
    getSelection()?.collapse(node, 1);
    await settled();
    return true;
  }, where);

/** Puts the caret before words that stand in the document. */
const placeBefore = (words: string) =>
  page.evaluate(async (wanted) => {
    const editor = document.querySelector<HTMLElement>('.ProseMirror') as HTMLElement;
    editor.focus();
    const settled = () => new Promise((resolve) => setTimeout(resolve, 30));
    await settled();
    const walker = document.createTreeWalker(editor, NodeFilter.SHOW_TEXT);
    while (walker.nextNode()) {
      const at = walker.currentNode.textContent?.indexOf(wanted) ?? -1;
      if (at >= 0) getSelection()?.collapse(walker.currentNode, at);
    }
    await settled();
  }, words);

/** Writes a word as an input method does: its letters stand in the text before it is chosen. */
async function compose(letters: string, word: string) {
  const input = await page.context().newCDPSession(page);
  const ofInputMethod = { type: 'rawKeyDown', windowsVirtualKeyCode: 229 } as const;
  await input.send('Input.dispatchKeyEvent', ofInputMethod);
  const end = letters.length;
  const composition = { text: letters, selectionStart: end, selectionEnd: end };
  await input.send('Input.imeSetComposition', composition);
  await input.send('Input.insertText', { text: word });
  await input.detach();
}

const paste = (data: Readonly<Record<string, string>>) =>
  page.evaluate(async (texts) => {
    // The editor learns a moment later where the caret has gone.
    await new Promise((resolve) => setTimeout(resolve, 30));
    const clipboardData = new DataTransfer();
    for (const [type, text] of Object.entries(texts)) clipboardData.setData(type, text);
    const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
    document.querySelector('.ProseMirror')?.dispatchEvent(event);
  }, data);

/** A bare link and an entity are written anew when a letter is put into them. */
const isWrittenAnew = new Set(['链接', '实体']);

describe('a document comes back as it was, and with one letter more', () => {
  beforeAll(() => open(''));

  test.each(Object.entries(documents))('%s', async (name, source) => {
    await page.evaluate((next) => editorPage.give(next), source);
    expect(await text()).toBe(source);
    if (!(await placeCaret('first'))) return;
    await page.keyboard.insertText('龘');
    const edited = await text();
    expect(edited).toContain('龘');
    const [before, after] = [source, edited].map((whole) => whole.split('\n'));
    expect(after?.filter((line, i) => line !== before?.[i])).toHaveLength(1);
    if (!isWrittenAnew.has(name)) expect(edited.replace('龘', '')).toBe(source);
  });
});

describe('an edit changes its own place, and undo brings back every byte', () => {
  test.each(edits)('$what', async ({ source, before, type, edited }) => {
    await open(source);
    await placeBefore(before);
    for (const typed of type) {
      if (/^[A-Z]/.test(typed)) await page.keyboard.press(typed);
      else await page.keyboard.type(typed);
    }
    expect(await text()).toBe(edited);
    for (let i = 0; i < 9; i++) await page.keyboard.press('Control+z');
    expect(await text()).toBe(source);
  });
});

test('a click sets the caret, in a cell and beside the sign of an item', async () => {
  await open('| 人物 |\n| - |\n| 从前的同学 |\n\n- 甲\n- 乙\n');
  const clickAt = async (words: string, away: number) => {
    const place = await page.evaluate((wanted) => {
      const texts = document.createTreeWalker(document.querySelector('.ProseMirror') as Node, 4);
      while (texts.nextNode()) {
        const text = texts.currentNode as Text;
        const range = document.createRange();
        range.selectNode(text);
        const { left, top, height } = range.getBoundingClientRect();
        if (text.data === wanted) return { left, middle: top + height / 2 };
      }
    }, words);
    await page.mouse.click((place?.left ?? 0) + away, place?.middle ?? 0);
    await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 50)));
  };
  await clickAt('从前的同学', 32);
  await page.keyboard.press('Backspace');
  await clickAt('乙', -6);
  await page.keyboard.type('新');
  expect(await text()).toBe('| 人物 |\n| - |\n| 从的同学 |\n\n- 甲\n- 新乙\n');
});

test('a click on the box of a task ticks it', async () => {
  await open('- [ ] 甲\n- [ ] 乙\n');
  await page
    .locator('.ProseMirror li')
    .last()
    .click({ position: { x: 5, y: 12 } });
  expect(await text()).toBe('- [ ] 甲\n- [x] 乙\n');
});

test('a long table stays in sight while one of its rows is taken out', async () => {
  const row = (_: unknown, i: number) => `| ${i} | 雨夜渡口 |\n`;
  const source = `| 镜号 | 画面 |\n| --- | --- |\n${Array.from({ length: 80 }, row).join('')}`;
  await open(source);
  const cell = page.locator('.ProseMirror tr').nth(61).locator('td').last();
  await cell.click();
  await cell.hover({ position: { x: 9, y: 9 } });
  await page.click('[data-role="row-drag-handle"]');
  await page.click('[data-role="row-drag-handle"] button');
  expect(await text()).toBe(source.replace('| 60 | 雨夜渡口 |\n', ''));
});

test('a column of numbers leaves its room to the sentences beside it', async () => {
  const words = '珠子里滚出一张借据，太后推门进来。'.repeat(9);
  await open(`| 镜 | 秒 | 画面 | 台词 |\n| - | - | - | - |\n| 1 | 3 | ${words} | 谁敢？ |\n`);
  const cells = await page.locator('.ProseMirror td').all();
  const boxes = await Promise.all(cells.map((cell) => cell.boundingBox()));
  const [shot = 0, seconds = 0, , said = 0] = boxes.map((box) => box?.width);
  expect(shot).toBe(seconds);
  expect(shot).toBeLessThan(said);
});

test('a new column takes the next words', async () => {
  await open('| 人物 | 年龄 |\n| - | - |\n| 沈渡 | 十九 |\n');
  const cell = page.locator('.ProseMirror td').first();
  const { width = 0, height = 0 } = (await cell.boundingBox()) ?? {};
  await cell.hover({ position: { x: width - 5, y: height / 2 }, force: true });
  await page.click('[data-role="y-line-drag-handle"] button');
  await compose('jiguan', '籍贯');
  expect(await text()).toContain('| 人物 | 籍贯 | 年龄 |');
});

test('opening reports nothing, and typing reports once after a pause', async () => {
  await open('1) 甲\n2) 乙\n\n他说。\n');
  await placeCaret('last');
  // All in one turn of the page: between keys from outside, a busy machine makes pauses of its own.
  const early = await page.evaluate(async () => {
    for (const letter of 'abc') {
      document.execCommand('insertText', false, letter);
      await Promise.resolve();
    }
    return editorPage.reports();
  });
  expect(early).toBe(0);
  await page.waitForFunction(() => editorPage.reports() > 0);
  expect(await page.evaluate(() => editorPage.reports())).toBe(1);
  expect(await text()).toBe('1) 甲\n2) 乙\n\n他abc说。\n');
});

test('new text has no escapes, tags or lost marks', async () => {
  await open('他说：站住！然后走了。\n');
  await placeCaret('last');
  await page.keyboard.press('End');
  for (const line of [
    '【系统】[获得经验+100]',
    '',
    '价格10~20元，30~40元',
    '#标签 $100',
    '见https://a.cn/b 页',
  ]) {
    await page.keyboard.press('Enter');
    await page.keyboard.insertText(line);
  }
  const written = await text();
  expect(written.split(/\n+/)).toEqual([
    '他说：站住！然后走了。',
    '【系统】[获得经验+100]',
    '价格10~20元，30~40元',
    '#标签 $100',
    '见https://a.cn/b 页',
    '',
  ]);
});

test('bold beside Chinese punctuation is still bold after reopening', async () => {
  await open('他喊道：“站住！”然后追了上去。\n');
  await page.evaluate(() => {
    const node = document.querySelector('.ProseMirror p')?.firstChild as Text;
    document.querySelector<HTMLElement>('.ProseMirror')?.focus();
    getSelection()?.setBaseAndExtent(node, 4, node, 9);
  });
  await page.keyboard.press('Control+b');
  const written = await text();
  expect(written).toBe('他喊道：**“站住！”**然后追了上去。\n');
  await open(written);
  expect(await page.textContent('.ProseMirror strong')).toBe('“站住！”');
});

test('words with marks that come in at once, as from dictation, take nothing away', async () => {
  await open('他说站住然后走了。\n');
  await placeCaret('last');
  await page.keyboard.insertText('**喊着**');
  expect(await text()).toBe('他**喊着**说站住然后走了。\n');
});

test.each([
  ['[女王](人物.md#沈昭月)', '[女王](人物.md#沈昭月)'],
  ['[重逢](<../05 白塔/第6章.md>)', '[重逢](<../05 白塔/第6章.md>)'],
  ['[等级](+1)', '[等级]\\(+1)'],
])('%j that is typed is written as %j', async (typed, written) => {
  await open('见\n');
  await placeCaret('last');
  await page.keyboard.type(`${typed}，完`);
  expect(await text()).toBe(`见${written}，完\n`);
});

test.each([
  ['**站住**，他说。\n', '　　**站住**，他说。\n'],
  ['~~站住~~，他说。\n', '　　~~站住~~，他说。\n'],
])('an indent before %j stands outside of its marks', async (source, indented) => {
  await open(source);
  await placeCaret('first');
  await page.keyboard.press('Home');
  await page.keyboard.insertText('　　');
  expect(await text()).toBe(indented);
});

test('paragraphs behind four blanks, as text files have them, are no code', async () => {
  await open('    雾起了。\n\n    船来了。\n');
  expect(await page.locator('.ProseMirror > p').allTextContents()).toEqual([
    '雾起了。',
    '船来了。',
  ]);
});

test('half-typed pinyin is never reported', async () => {
  await open('他。\n');
  await placeCaret('last');
  await page.keyboard.insertText('说');
  const input = await page.context().newCDPSession(page);
  const compose = (typed: string) =>
    input.send('Input.imeSetComposition', {
      text: typed,
      selectionStart: typed.length,
      selectionEnd: typed.length,
    });
  for (const typed of ['n', 'ni', "ni'hao"]) await compose(typed);
  expect(await text()).toBe('他说。\n');
  // By the page's own clock, which may stand still while others work.
  await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 300)));
  expect(await page.evaluate(() => editorPage.reports())).toBe(1);
  await input.send('Input.insertText', { text: '你好' });
  await page.waitForFunction(() => editorPage.reports() === 2);
  expect(await text()).toBe('他说你好。\n');
});

test('who looks at another page in between can still undo', async () => {
  const own = '旧的一章。\n\n\n\n+ 甲\n';
  await open(own);
  await placeCaret('last');
  await page.keyboard.press('Control+a');
  await page.keyboard.insertText('误');
  expect(await text()).toBe('误\n');
  await page.evaluate(() => editorPage.comeBack());
  expect(await text()).toBe('误\n');
  await placeCaret('last');
  await page.keyboard.press('Control+z');
  expect(await text()).toBe(own);
});

test('a text from outside takes the place of all, and undo brings back the words and their bytes', async () => {
  const own = '* 旧的一章。\n\n\n\n+ 甲\n';
  await open(own);
  await placeBefore('的');
  await page.keyboard.insertText('新');
  const edited = await text();
  await page.evaluate(() => editorPage.give('另一章。\n\n- 甲\n'));
  expect(await page.textContent('.ProseMirror > p')).toBe('另一章。');
  await page.keyboard.press('Control+z');
  expect(await text()).toBe(edited);
  await page.keyboard.press('Control+z');
  expect(await text()).toBe(own);
  // As with Caps Lock on, and once more than there is to redo.
  for (const _ of '123') await page.keyboard.press('Control+Shift+z');
  expect(await text()).toBe('另一章。\n\n- 甲\n');
});

test('who writes beside others takes back their own words alone, and finds them again', async () => {
  await open('林川没有接话。\n\n灯灭。\n');
  await placeBefore('林川');
  await page.keyboard.press('End');
  await page.keyboard.press('Enter');
  await page.keyboard.insertText('钟响。');
  await page.evaluate(() =>
    editorPage.give('林川没有接话。\n\n钟响。\n\n雨停。\n\n灯灭。\n', true),
  );
  for (const _ of '123') await page.keyboard.press('Control+z');
  expect(await text()).toBe('林川没有接话。\n\n雨停。\n\n灯灭。\n');
  await page.evaluate(() => editorPage.give('陆渊没有接话。\n\n雨停。\n\n灯灭。\n', true));
  for (const _ of '123') await page.keyboard.press('Control+y');
  expect(await text()).toBe('陆渊没有接话。\n\n钟响。\n\n雨停。\n\n灯灭。\n');
});

test('what others wrote and the author wrote as well stays twice, and goes where the author takes it out', async () => {
  await open('“嗯。”\n\n雾起。\n\n灯灭。\n');
  await placeBefore('灯');
  await page.keyboard.insertText('钟响。');
  const both = '“嗯。”\n\n雾起。\n\n钟响。灯灭。\n\n“嗯。”\n\n船来。\n';
  await page.evaluate((given) => editorPage.give(given, true), both);
  await page.keyboard.press('Control+z');
  expect(await text()).toBe(both.replace('钟响。', ''));
  await page.keyboard.press('Control+y');
  expect(await text()).toBe(both);
  await placeBefore('船');
  for (const _ of '船来。') await page.keyboard.press('Delete');
  for (const key of ['z', 'y']) await page.keyboard.press(`Control+${key}`);
  expect(await text()).toBe(both.replace('\n船来。\n', ''));
});

test('who writes in a table beside others stays in their cell, and undo takes no word that stands elsewhere too', async () => {
  const [above, table] = ['老人数过九盏灯，一盏也不少。\n\n', '| 人物 | 灯 |\n| --- | --- |\n'];
  const [own, others] = ['| 老人 | 九 |\n', '| 苏晚 | 一 |\n'];
  await open(above);
  await page.evaluate((next) => editorPage.give(next, true), `${above}${table}${own}`);
  await page.click('.ProseMirror td >> nth=0');
  await page.keyboard.press('End');
  await page.keyboard.insertText('醒');
  const edited = own.replace('老人', '老人醒');
  await page.evaluate((next) => editorPage.give(next, true), `${above}${table}${others}${edited}`);
  await page.keyboard.insertText('了');
  expect(await text()).toBe(`${above}${table}${others}${edited.replace('醒', '醒了')}`);
  for (const _ of '123') await page.keyboard.press('Control+z');
  expect(await text()).toBe(`${above}${table}${others}${own}`);
});

test('what others put among pasted lines stays without these, and comes back among them', async () => {
  await open('雾起。\n');
  await placeBefore('雾');
  await page.keyboard.press('End');
  await page.keyboard.press('Enter');
  await paste({ 'text/plain': '船来。\n\n灯灭。' });
  const both = '雾起。\n\n船来。\n\n雨停了很久。\n\n灯灭。\n';
  await page.evaluate((given) => editorPage.give(given, true), both);
  await page.keyboard.press('Control+z');
  expect(await text()).toBe('雾起。\n\n雨停了很久。\n');
  await page.keyboard.press('Control+y');
  expect(await text()).toBe(both);
});

test.each([
  [
    'paragraphs',
    '雾起。\n\n船来。\n\n灯灭。\n',
    '雾从河上起来。\n\n雨也来了。\n\n船来。\n\n灯还亮着。\n',
  ],
  ['items', '- 雾起。\n- 船来。\n- 灯灭。\n', '- 雾从河上起来。\n- 雨。\n- 船来。\n- 灯还亮着。\n'],
  [
    'rows',
    '| 篇 | 到哪里 |\n|---|---|\n| 雾 | 退修 |\n| 渡 | 船来。 |\n| 灯 | 未写 |\n',
    '| 篇 | 到哪里 |\n|---|---|\n| 河上的雾 | 退修 |\n| 渡 | 船来。 |\n| 灯还亮着 | 未写 |\n',
  ],
  ['a paragraph with bold words', '雾起。船来。灯灭。\n', '雾**起**。船来。灯灭。\n\n**天亮**。\n'],
  ['lines of one paragraph', '雾起。\n船来。\n灯灭。\n', '雾从河上起来。\n船来。\n灯还亮着。\n'],
])(
  'who writes in the middle of %s writes on there while those around become others',
  async (_, before, after) => {
    await open(before);
    await placeBefore('来。');
    await page.evaluate((source) => editorPage.give(source), after);
    await page.keyboard.insertText('又');
    expect(await text()).toBe(after.replace('船来。', '船又来。'));
  },
);

test('a caret that has just moved stays there when another text comes', async () => {
  await open('雾起。\n\n船来。\n');
  await placeBefore('起');
  await page.evaluate(() => {
    getSelection()?.modify('move', 'forward', 'lineboundary');
    editorPage.give('雾起。\n\n船走。\n');
  });
  await page.keyboard.insertText('风停。');
  expect(await text()).toBe('雾起。风停。\n\n船走。\n');
});

test('with Caps Lock on, redo brings code back as well', async () => {
  await open('雾。\n\n```\n行\n```\n');
  await page.locator('.cm-line').click();
  await page.keyboard.insertText('新');
  const edited = await text();
  for (const key of ['Z', 'Z', 'Shift+z', 'Shift+z']) await page.keyboard.press(`Control+${key}`);
  expect(edited).toContain('新');
  expect(await text()).toBe(edited);
});

test('what is typed while the data at the top is selected stands behind it', async () => {
  await open('---\ntitle: 雾\n---\n\n正文。\n');
  await page.click('pre[data-type="frontmatter"]');
  await page.keyboard.insertText('字');
  expect(await text()).toBe('---\ntitle: 雾\n---\n\n字\n\n正文。\n');
  await page.click('pre[data-type="frontmatter"]');
  await compose('yi', '一');
  expect(await text()).toBe('---\ntitle: 雾\n---\n\n一\n\n字\n\n正文。\n');
  await page.click('pre[data-type="frontmatter"]');
  await page.keyboard.press('Delete');
  expect(await text()).toBe('一\n\n字\n\n正文。\n');
});

test('a novel that is pasted as plain text keeps its indents and blank lines', async () => {
  const novel = '    雾起。\n\n\n\n    三天以后。\n\n　　船来。';
  await open('上文。\n\n下文。\n');
  await placeBefore('下文');
  await page.keyboard.press('Enter');
  await page.keyboard.press('ArrowUp');
  await paste({ 'text/plain': novel });
  expect(await text()).toBe(`上文。\n\n${novel}\n\n下文。\n`);
  await placeBefore('天以后');
  await page.keyboard.insertText('四');
  expect(await text()).toBe(`上文。\n\n${novel.replace('三', '三四')}\n\n下文。\n`);
});

test.each([
  [
    '　　上文。\n\n　　下文。\n',
    '　　下文',
    '　　新。\n\n',
    '　　上文。\n\n　　新。\n\n　　下文。\n',
  ],
  ['林夏：好。\n陈默：不。\n', '陈默', '周航：走。\n', '林夏：好。\n周航：走。\n陈默：不。\n'],
])('in %j a line that is pasted with its end stays one', async (source, before, line, edited) => {
  await open(source);
  await placeBefore(before);
  await paste({ 'text/plain': line });
  expect(await text()).toBe(edited);
});

test('a heading that is copied from a page brings no look along', async () => {
  await open('上文。\n');
  await placeCaret('last');
  await page.keyboard.press('End');
  await page.keyboard.press('Enter');
  await paste({
    'text/html': '<h2 style="font-weight: 600">人物<i>表</i></h2><p><b>洛恩</b>，守桥人。</p>',
  });
  expect(await text()).toBe('上文。\n\n## 人物*表*\n\n**洛恩**，守桥人。\n');
});

const pastedTexts: readonly {
  readonly what: string;
  readonly data: Readonly<Record<string, string>>;
  readonly pasted: string;
}[] = [
  {
    what: 'a web page with line breaks',
    data: { 'text/html': '<div>　　雾起。<br><br>　　船来。<br>灯灭。</div>' },
    pasted: '　　雾起。\n\n　　船来。\n灯灭。',
  },
  {
    what: 'a table with two paragraphs in a cell',
    data: {
      'text/html': '<table><tr><td><p>甲</p><p>乙</p></td></tr><tr><td>丙</td></tr></table>',
    },
    pasted: '| 甲<br>乙 |\n| :- |\n| 丙 |',
  },
  {
    what: 'a reply with a file and a picture of the work',
    data: {
      'text/html':
        '<p>见<a title="打开 设定/人 物.md" href="quenda-file:%E8%AE%BE%E5%AE%9A%2F%E4%BA%BA%20%E7%89%A9.md" draggable="false">人物</a>。<img alt="图" src="data:image/png;work=;file=%E5%9B%BE%2F50%25.png;base64,iVBORw0KGgo="></p>',
    },
    pasted: '见[人物](<设定/人 物.md>)。![图](图/50%25.png)',
  },
  {
    what: 'a picture of another work',
    data: {
      'text/html': '<p>图<img alt="" src="data:image/png;work=b;file=a.png;base64,iVBO"></p>',
    },
    pasted: '图![](data:image/png;work=b;file=a.png;base64,iVBO)',
  },
  {
    what: 'prose from a code editor',
    data: { 'text/plain': '雾起。', 'vscode-editor-data': '{"mode":"markdown"}' },
    pasted: '雾起。',
  },
  {
    what: 'code from a code editor',
    data: { 'text/plain': 'let a;', 'vscode-editor-data': '{"mode":"typescript"}' },
    pasted: '```typescript\nlet a;\n```',
  },
];

test.each(pastedTexts)('$what is pasted as what it is', async ({ data, pasted }) => {
  await open('上文。\n');
  await placeCaret('last');
  for (const key of ['End', 'Enter']) await page.keyboard.press(key);
  await paste(data);
  expect(await text()).toBe(`上文。\n\n${pasted}\n`);
});

test('what is copied is the text of the page, with its scenes', async () => {
  await open(
    '# 第一章\n\n甲[系统]，“走~”他**说**。\n\n\n　　三天以后。\n林夏：走。\n\n1. 丙\n2. 丁\n',
  );
  await placeCaret('last');
  await page.keyboard.press('Control+a');
  const copied = await page.evaluate(() => {
    const clipboardData = new DataTransfer();
    const event = new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true });
    document.querySelector('.ProseMirror')?.dispatchEvent(event);
    return ['text/plain', 'text/html'].map((type) => clipboardData.getData(type));
  });
  expect(copied[0]).toBe(
    '第一章\n\n甲[系统]，“走~”他说。\n\n\n　　三天以后。\n林夏：走。\n\n1. 丙\n2. 丁',
  );
  expect(copied[1]).toContain('<strong>说</strong>');
});

test('words with stars from an input method keep their backslashes to themselves', async () => {
  await open('一。\n');
  await placeCaret('last');
  await page.keyboard.press('End');
  for (const words of ['[叮！任务完成]', '他*喊*了$5', 'a@b.cn']) {
    await page.keyboard.press('Enter');
    await compose('ta', words);
  }
  expect(await text()).toBe('一。\n\n[叮！任务完成]\n\n他\\*喊\\*了$5\n\na@b.cn\n');
});

test('two prices from an input method are no formula', async () => {
  await open('一。\n');
  await placeCaret('last');
  await compose('cong', '从$5涨到$');
  // The kit looks at a word a moment after it was chosen.
  await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 30)));
  await page.keyboard.type('10');
  expect(await text()).toBe('一从$5涨到$10。\n');
  expect(await page.textContent('.ProseMirror > p')).toBe('一从$5涨到$10。');
});

test('text without keys stands behind a selected scene rule', async () => {
  await open('一。\n\n---\n\n二。\n');
  await placeBefore('二');
  await page.keyboard.press('ArrowUp');
  await page.keyboard.insertText('字');
  expect(await text()).toBe('一。\n\n---\n\n字\n\n二。\n');
});

test.each([
  ['dictation', (word: string) => page.keyboard.insertText(word)],
  ['an input method', (word: string) => compose('zi', word)],
])('words of %s take the place of several paragraphs', async (_what, write) => {
  await open('林夏：走。\n陈默：不。\n\n周航：好。\n\n母亲：吃饭！\n');
  await placeBefore('陈默');
  for (const key of ['Shift+ArrowDown', 'Shift+ArrowDown']) await page.keyboard.press(key);
  // The editor learns a moment later what is selected.
  await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 30)));
  for (const word of ['等等。', '慢着。']) await write(word);
  expect(await text()).toBe('林夏：走。\n等等。慢着。母亲：吃饭！\n');
});

test.each([
  ['dictation', (word: string) => page.keyboard.insertText(word)],
  ['an input method', (word: string) => compose('zi', word)],
])('undo takes back the last words of %s, however quickly they came', async (_what, write) => {
  await open('「」\n');
  await placeCaret('last');
  for (const words of ['船来了。', '灯灭了。', '说错了。']) await write(words);
  await page.keyboard.press('Control+z');
  expect(await text()).toBe('「船来了。灯灭了。」\n');
});

test('letters that come at once behind a new item stay in their order', async () => {
  await open('- 甲\n');
  await placeCaret('last');
  await page.evaluate(async () => {
    const enter = { key: 'Enter', keyCode: 13, bubbles: true, cancelable: true };
    document.querySelector('.ProseMirror')?.dispatchEvent(new KeyboardEvent('keydown', enter));
    document.execCommand('insertText', false, '一');
    for (const _ of '12') await new Promise(requestAnimationFrame);
  });
  await page.keyboard.insertText('二');
  expect(await text()).toBe('- 甲\n- 一二\n');
});

test('the page shows where a scene begins, also when a deletion across it is undone', async () => {
  const scenes = () => page.locator('.ProseMirror > .scene-start').allTextContents();
  await open('雾起。\n\n\n船来。\n\n灯灭。\n');
  expect(await scenes()).toEqual(['船来。']);
  await placeBefore('船');
  for (const key of ['ArrowRight', 'Shift+ArrowUp', 'Delete']) await page.keyboard.press(key);
  expect(await scenes()).toEqual([]);
  await page.keyboard.press('Control+z');
  expect(await scenes()).toEqual(['船来。']);
});

test('whoever comes by Tab is led on by it, until something was typed', async () => {
  await open('雾。\n');
  await page.evaluate(() => {
    for (const place of ['afterbegin', 'beforeend'] as const) {
      document.body.insertAdjacentHTML(place, `<button>${place}</button>`);
    }
  });
  const focused = () => page.evaluate(() => document.activeElement?.ariaLabel ?? '');
  await page.getByText('afterbegin').focus();
  await page.keyboard.press('Tab');
  expect(await focused()).toBe('文档正文');
  await page.keyboard.press('Tab');
  expect(await focused()).toBe('');
  await page.keyboard.press('Shift+Tab');
  await page.keyboard.type('船');
  await page.keyboard.press('Tab');
  expect(await focused()).toBe('文档正文');
  await expect.poll(text).toContain('船');
  await page.evaluate(() => {
    for (const button of document.querySelectorAll('body > button')) button.remove();
  });
});

test('a text that changes while the editor is being made is the one that it shows', async () => {
  await page.evaluate(async () => {
    const opening = editorPage.open('早的。\n');
    editorPage.give('晚的。\n');
    await opening;
  });
  await page.waitForFunction(
    () => document.querySelector('.ProseMirror')?.textContent === '晚的。',
  );
  await placeCaret('last');
  await page.keyboard.insertText('些');
  expect(await text()).toBe('晚些的。\n');
  await page.evaluate(() => editorPage.close());
  await page.waitForFunction(() => !document.querySelector('.ProseMirror'));
});
