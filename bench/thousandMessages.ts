/*
 * Measures how long a page waits for one long conversation, and how long Node takes to read and
 * parse the log of the same conversation. Both work on the user data that the workbench was
 * started with, one after the other in each run. The figure divides the middle page time by the
 * middle Node time.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { startWorkbench } from '../e2e/workbench';
import type { Figure } from './index';
import { LONG_CONVERSATION, LONG_WORK, manyWorks } from './manyWorks';
import { middleOf, timeOf } from './measure';

const RUNS = 15;

/** What a page waits for the messages of a long conversation, beside Node reading the same file. */
export async function thousandMessages(): Promise<readonly Figure[]> {
  const userData = await manyWorks();
  const { page, stop } = await startWorkbench({ userData });
  const folder = join(userData, '.quenda', 'projects', LONG_WORK.id, 'conversations');
  const log = join(folder, `${LONG_CONVERSATION.id}.jsonl`);
  const inNode = async () => {
    // The newline at the end would otherwise leave an empty last line, which `JSON.parse` rejects.
    const lines = (await readFile(log, 'utf8')).trimEnd().split('\n');
    return lines.map((line) => JSON.parse(line));
  };
  const inPage = () =>
    page.evaluate(
      async ([project, conversation]) => {
        // The clock runs inside the page, so the round trip of `evaluate` itself is not counted.
        const begin = performance.now();
        await window.quenda?.readConversation(project, conversation);
        return performance.now() - begin;
      },
      [LONG_WORK.id, LONG_CONVERSATION.id] as const,
    );
  const pairs: { readonly page: number; readonly node: number }[] = [];
  for (let run = 0; run < RUNS; run++) {
    // Properties are evaluated in order: Node has finished before the page begins.
    pairs.push({ node: await timeOf(inNode), page: await inPage() });
  }
  await stop();
  const [node, pageTime] = (['node', 'page'] as const).map((who) =>
    middleOf(pairs.map((pair) => pair[who])),
  ) as [number, number];
  console.error(`一千条消息：页面 ${Math.round(pageTime)} ms，Node ${Math.round(node)} ms`);
  return [{ name: '页面读一千条消息，相对于 Node 读取并解析', figure: pageTime / node, goal: 8 }];
}
