/*
 * Puts a local HTTP server in the model's place and asks it a hundred short questions in one
 * conversation. The server notes the length of the messages in each request in `sizes`, and a
 * question later looks up the first request made after it began. The last five questions also run
 * under a watch in the page, which keeps asking the host for something small and remembers the
 * longest wait. The figures are the growth from the first question to the twentieth and the middle
 * one of those five waits.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { openConversation } from '../e2e/conversation';
import { signIn } from '../e2e/signIn';
import { startWorkbench, type Workbench } from '../e2e/workbench';
import type { Figure } from './index';
import { middleOf } from './measure';

const QUESTIONS = 100;
/** One slow moment of the machine says nothing. */
const WATCHED = 5;
const ANSWER = '好，就这么写。';

/** For how many milliseconds the host left a page without an answer at the longest. */
async function longestSilence({ page }: Workbench, work: () => Promise<unknown>): Promise<number> {
  // Nothing awaits the loop, so the handle comes back while it is still running. The handle refers
  // to the same object that the loop changes, which is how `isOver` ends it later.
  const watch = await page.evaluateHandle(() => {
    const watched = { longest: 0, isOver: false };
    void (async () => {
      while (!watched.isOver) {
        const asked = performance.now();
        await window.quenda?.getAppUpdateStatus();
        watched.longest = Math.max(watched.longest, performance.now() - asked);
        await new Promise((done) => setTimeout(done, 1));
      }
    })();
    return watched;
  });
  await work();
  return watch.evaluate((watched) => {
    watched.isOver = true;
    return watched.longest;
  });
}

/** What one more short question costs in a long conversation: the model's reading, the host's time. */
export async function longConversation(): Promise<readonly Figure[]> {
  const sizes: number[] = [];
  // The whole answer is a single event with its finish reason, so the time spent on a question is
  // hardly the model's.
  const model = createServer(async (request, response) => {
    const { messages } = (await json(request)) as { messages: unknown };
    sizes.push(JSON.stringify(messages).length);
    const choices = [{ delta: { content: ANSWER }, finish_reason: 'stop' }];
    response.end(`data: ${JSON.stringify({ choices })}\n\n`);
  }).listen(0, '127.0.0.1');
  // Port 0 lets the system pick a free port, and the address can be read only once the server
  // listens.
  await once(model, 'listening');
  const { port } = model.address() as AddressInfo;
  const workbench = await startWorkbench({
    env: { INKLOOM_MODEL_URL: `http://127.0.0.1:${port}/v1`, INKLOOM_MODEL_NAME: 'recorder' },
  });
  await signIn(workbench);
  const conversation = await openConversation(workbench, '长谈');
  const lengths: number[] = [];
  const silences: number[] = [];
  for (let i = 1; i <= QUESTIONS; i++) {
    // This is the index that the next request will get: with 7 sizes noted, the question reads
    // `sizes[7]`. Further requests for the same question are not looked at.
    const asked = sizes.length;
    const ask = async () => {
      const answer = await conversation.run(
        await conversation.queue(`第 ${i} 章的结尾留什么悬念？`),
      );
      if (answer !== ANSWER) throw new Error(`The model was not heard: ${answer}`);
    };
    // Questions 96 to 100 are watched, when the conversation is at its longest.
    if (i > QUESTIONS - WATCHED) silences.push(await longestSilence(workbench, ask));
    else await ask();
    lengths.push(sizes[asked] ?? 0);
  }
  await workbench.stop();
  model.close();
  const [first = 0, twentieth = 0] = [lengths[0], lengths[19]];
  console.error(`第 1 个短问题 ${first} 字符，第 20 个 ${twentieth} 字符`);
  return [
    {
      name: '第二十个短问题让模型读的字符，相对于第一个',
      figure: twentieth / first,
      goal: 1.85,
    },
    { name: '第一百个短问题最久占住主机', figure: middleOf(silences), goal: 100, unit: 'ms' },
  ];
}
