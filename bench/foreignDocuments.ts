import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Root } from 'mdast';
import type { Page } from 'playwright-core';
import Markdown from 'react-markdown';
import remarkFrontmatter from 'remark-frontmatter';
import remarkGfm from 'remark-gfm';
import { startEditorPage } from '../e2e/editor/editorPage';
import { withNamedReferences } from '../pages/files/editor/shortReferences';
import { editableText } from '../pages/files/editor/sourceForm';
import { indentedParagraphs } from '../pages/reading/document/indentedParagraphs';
import { changeBetween } from '../shared/lineDiff';
import { type Action, editDocument } from './editDocument';
import type { Figure } from './index';

/** Documents of other people's, as they lie on any machine. */
const FOLDERS = ['node_modules', '/usr/share', '/usr/lib'];
const LARGEST = 60_000;
const MOST = 1000;
const PAGES = 6;

async function differentTexts(): Promise<readonly string[]> {
  const texts = new Set<string>();
  for (const folder of FOLDERS) {
    const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => []);
    const documents = entries.filter((entry) => entry.isFile() && /\.md$/i.test(entry.name));
    for (const { parentPath, name } of documents) {
      const text = await readFile(join(parentPath, name), 'utf8');
      const isText = text.trim() !== '' && !/[\0\uFFFD]/.test(text);
      if (isText && text.length <= LARGEST) texts.add(text);
    }
  }
  return [...texts].slice(0, MOST);
}

/** The blocks of a text, as the reader sees them. */
function blocksOf(text: string): Root['children'] {
  let blocks: Root['children'] = [];
  const note = () => (tree: Root) => {
    blocks = tree.children;
  };
  const remarkPlugins = [remarkGfm, remarkFrontmatter, indentedParagraphs, note];
  Markdown({ children: text, remarkPlugins });
  return blocks;
}

/** How many blocks of a text have changed beside the first that did. */
function othersChanged(before: string, after: string): number {
  if (before === after) return 0;
  const { head, tail } = changeBetween(before, after);
  const end = before.length - tail;
  const places = blocksOf(before).map(({ position }) => position);
  const first = places.findLastIndex((place) => (place?.start.offset ?? 0) <= head);
  const last = places.findIndex((place) => (place?.end.offset ?? 0) >= end);
  return last < 0 ? places.length - first : last - first;
}

/** `[雾][]` leads where its own words say. Once these are edited it needs its old name. */
const withNames = (text: string) => withNamedReferences(text, text)?.text ?? text;

const isUntouched: Readonly<Record<Action, (before: string, after: string) => boolean>> = {
  letter: (before, after) =>
    before !== after && withNames(after.replace('龘', '')) === withNames(before),
  Enter: (before, after) => othersChanged(before, after) === 0,
  Backspace: (before, after) => othersChanged(before, after) <= 1,
};

/**
 * Edits documents that nobody wrote for this editor, and answers in how many of a hundred something
 * else changed than what was edited.
 */
export async function foreignDocuments(): Promise<readonly Figure[]> {
  const texts = await differentTexts();
  const faults = { letter: 0, Enter: 0, Backspace: 0, undo: 0 };
  let next = 0;
  async function edit(page: Page) {
    await page.evaluate(() => editorPage.open(''));
    while (next < texts.length) {
      const text = texts[next++] as string;
      for (const action of ['letter', 'Enter', 'Backspace'] as const) {
        // A different place in each document, and the same in each run.
        const place = (text.length * 0.618) % 1;
        const result = await page.evaluate(editDocument, {
          text,
          action,
          place,
        });
        if (!result) break;
        const isGood = isUntouched[action](editableText(text), editableText(result.edited));
        if (!isGood) faults[action] += 1;
        if (result.undone !== text) faults.undo += 1;
      }
    }
  }
  await Promise.all(
    Array.from({ length: PAGES }, async () => {
      const { browser, open } = await startEditorPage();
      await edit(await open()).finally(() => browser.close());
    }),
  );
  const share = (count: number) => (100 * count) / texts.length;
  return [
    { name: '一个字母动了别处的文档', figure: share(faults.letter), goal: 0.5, unit: '%' },
    { name: '换行动了别段的文档', figure: share(faults.Enter), goal: 0.5, unit: '%' },
    { name: '退格动了别段的文档', figure: share(faults.Backspace), goal: 0.5, unit: '%' },
    { name: '撤销后与原文不同的文档', figure: share(faults.undo), goal: 0, unit: '%' },
  ];
}
