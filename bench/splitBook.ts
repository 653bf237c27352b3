/*
 * Compares splitting a long book into chapters with shell tools that convert and scan the same
 * file. The book is written once, before any timing. Each run yields two numbers: its duration
 * goes back to `medianOf`, its longest hold into `holds`.
 */
import { execFile } from 'node:child_process';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { splitChapters } from '../host/books/splitChapters';
import { home } from './home';
import type { Figure } from './index';
import { longestHold, medianOf, middleOf, timeOf } from './measure';

const CHAPTERS = 2000;
const RUNS = 5;
const SENTENCE = '雾是从芦苇根上长出来的，起先只没过脚踝，像谁在滩涂上泼了半盆淘米水。';

const run = promisify(execFile);

function chapter(_: unknown, index: number): string {
  // The repeats go from 1 to 5 five times over: 75 sentences of 34 characters, about 2,550 a
  // chapter and 5.1 million in 2000 chapters.
  const paragraphs = Array.from(
    { length: 25 },
    (_, i) => `　　${i}${SENTENCE.repeat(1 + (i % 5))}`,
  );
  return [`第${index + 1}章 第${index % 7}盏灯`, ...paragraphs].join('\n');
}

/** A book of five million characters, from its text to its chapters. */
export async function splitBook(): Promise<readonly Figure[]> {
  const path = join(home, '长书.txt');
  await writeFile(path, Array.from({ length: CHAPTERS }, chapter).join('\n'));
  const holds: number[] = [];
  const split = await medianOf(RUNS, async () => {
    let time = 0;
    const hold = await longestHold(async () => {
      time = await timeOf(async () => {
        // `holds` grows after each run, so successive runs get names of their own.
        const count = await splitChapters([path], `长书 ${holds.length}`);
        if (count !== CHAPTERS) throw new Error(`找到 ${count} 章`);
      });
    });
    holds.push(hold);
    return time;
  });
  // `$0` is the path given after the script. Paragraphs begin with wide spaces, so `^第` matches
  // headings alone.
  const look = `iconv -f utf-8 -t gb18030 "$0" > /dev/null && grep -c '^第.*章' "$0"`;
  const plain = await medianOf(RUNS, () => timeOf(() => run('sh', ['-c', look, path])));
  console.error(`分章 ${Math.round(split)} ms，iconv 和 grep ${Math.round(plain)} ms`);
  return [
    { name: '五百万字分章，相对于 iconv 加一遍 grep -c', figure: split / plain, goal: 15 },
    { name: '分章时主机最久让窗口等待', figure: middleOf(holds), goal: 20, unit: 'ms' },
  ];
}
