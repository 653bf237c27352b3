import { stripFrontMatter } from '../../../lib/frontMatter';
import { withoutLinks } from '../../../lib/links';
import { withoutTags } from '../syntax/htmlTags';

const readWords = (markdown: string): string =>
  withoutLinks(markdown.replace(/```[\s\S]*?```/g, ' ').replace(/`([^`]*)`/g, '$1'));

/** Two marks of emphasis around some words. Those in "合同_v2_终稿" are a part of the name. */
const EMPHASIS = [
  /(?<!\\)(\*{1,3}|~~)(?=\S)(.+?)(?<=[^\s\\])\1/g,
  /(?<![\p{L}\p{N}\\])(_{1,3})(?=\S)(.+?)(?<=[^\s\\])\1(?![\p{L}\p{N}])/gu,
];

/** Words that stand in a line of their own, without the marks of Markdown. */
export const plainTitle = (heading: string): string =>
  EMPHASIS.reduce(
    (text, marks) => text.replace(marks, '$2'),
    withoutTags(readWords(heading.slice(0, 999))),
  )
    .replace(/\s#+\s*$/, '')
    .replace(/\\([!-/:-@[-`{-~])/g, '$1')
    .trim();

/** The first heading of the highest level, outside of code. */
export function markdownTitle(text: string): string {
  let isCode = false;
  for (const line of stripFrontMatter(text).split(/\r?\n/)) {
    if (/^\s*```/.test(line)) isCode = !isCode;
    const heading = isCode ? null : /^#\s+(\S.*)$/.exec(line);
    if (heading?.[1]) return plainTitle(heading[1]);
  }
  return '';
}

export const markdownCharacterCount = (text: string): number =>
  readWords(stripFrontMatter(text)).replace(/[*_>#|~\s-]/g, '').length;

const RULE = /^ {0,3}([-*_])(?:[ \t]*\1){2,}\s*$/;

/** The body alone, for a reader that shows the title by itself. With it goes the rule above it. */
export function stripFirstHeading(text: string): string {
  const lines = text.split('\n');
  const isBlank = (line: string) => line.trim() === '';
  const first = lines.findIndex((line) => !isBlank(line) && !RULE.test(line));
  if (!/^#\s/.test(lines[first]?.trim() ?? '')) return text;
  const body = lines.slice(first + 1);
  const start = body.findIndex((line) => !isBlank(line));
  return start < 0 ? '' : body.slice(start).join('\n');
}

/** At 450 characters a minute. */
export const readingMinutes = (text: string): number =>
  Math.max(1, Math.round(markdownCharacterCount(text) / 450));

export const formatWanCount = (count: number): string =>
  count >= 10_000 ? `${(count / 10_000).toFixed(1)} 万` : String(count);

/** How far the author has read, in whole percent of the document. */
export function scrollProgressPercent({
  clientHeight,
  scrollHeight,
  scrollTop,
}: Pick<Element, 'clientHeight' | 'scrollHeight' | 'scrollTop'>): number {
  if (scrollHeight <= 0) return 0;
  const visible = Math.min(clientHeight, scrollHeight - scrollTop);
  return Math.min(100, Math.max(0, Math.round((visible / scrollHeight) * 100)));
}

/**
 * A note in brackets, which has an end: many that have none would each be read with all behind them. A colon in it
 * ends no name: 【特写：合同】 is nobody.
 */
export const NOTE = '(?:（[^）]{0,299}）|\\([^)]{0,299}\\)|【[^】]{0,299}】|\\[[^\\]]{0,299}\\])';

/**
 * A line of a script that tells what is said, or that begins a Markdown block. A speaker's name may have
 * notes around it; the hour of a time is no name.
 */
export const dramaDialogueLinePattern = new RegExp(
  `^((?!\\d+[:：]\\d)(?:${NOTE}|[^\\s:：（(【[]){1,8}?)[:：](.+)$`,
);
export const markdownBlockPattern = /^\s*(?:#{1,6}\s|[-*+|>]|\d+\.\s)/;
