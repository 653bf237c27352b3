import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { escapePattern } from '../../../shared/escapePattern';
import { fencedBlocks } from '../../agent/fencedBlocks';
import { boldLineOf, cellsOf, isSeparator, labelOf, normalPath, withoutMarks } from './markdown';

/** What a template asks of the files that are made by it. */
export interface OutputTemplate {
  isFor(path: string): boolean;
  readonly sections: readonly string[];
  /** Whether the template itself has a heading like this one. */
  allows(label: string): boolean;
}

/** Each placeholder in braces stands for some text. */
const patternOf = (text: string, anyText: string): RegExp =>
  new RegExp(
    `^${text
      .split(/\{[^{}]*\}/)
      .map(escapePattern)
      .join(anyText)}$`,
  );

function sectionBelow(text: string, title: string): string {
  const lines = text.split('\n');
  const isHeading = (line: string) => /^##(?!#)/.test(line);
  const start = lines.findIndex((line) => isHeading(line) && line.includes(title));
  if (start < 0) return '';
  const end = lines.findIndex((line, index) => index > start && isHeading(line));
  return lines.slice(start + 1, end < 0 ? undefined : end).join('\n');
}

const readSections = (text: string): string[] =>
  sectionBelow(text, '一级小节骨架')
    .split('\n')
    .flatMap((line) => {
      const cells = cellsOf(line);
      return cells && !isSeparator(cells) ? [withoutMarks(cells[1] ?? '').trim()] : [];
    })
    .filter((name) => name !== '' && name !== '一级小节' && !name.includes('--'));

/** The template's own text holds headings as well, so that it has no end but the file's. */
function readLabels(text: string): string[] {
  const [, ...body] = text.split(/^## *模板正文.*$/m);
  return fencedBlocks(body.join('\n')).flatMap((block) =>
    block.body.split('\n').flatMap((line) => {
      const label = /^#{1,6}\s+(\S.*)$/.exec(line)?.[1] ?? boldLineOf(line);
      return label ? [labelOf(label)] : [];
    }),
  );
}

function readTemplate(text: string): OutputTemplate | undefined {
  const target = /^>\s*目标文件[：:]\s*`([^`]+)`/m.exec(text)?.[1];
  if (!target) return undefined;
  const path = patternOf(normalPath(target).replace(/^\{版本目录\}\//, ''), '[^/]+');
  const labels = readLabels(text).map((label) => patternOf(label, '.*'));
  return {
    isFor: (file) => path.test(file),
    sections: readSections(text),
    allows: (label) => labels.some((pattern) => pattern.test(label)),
  };
}

export async function readTemplateIndex(folder: string): Promise<OutputTemplate[]> {
  const names = (await readdir(folder)).filter((name) => name.endsWith('.tpl.md')).sort();
  const texts = await Promise.all(names.map((name) => readFile(join(folder, name), 'utf8')));
  return texts.flatMap((text) => readTemplate(text.replaceAll('\r\n', '\n')) ?? []);
}
