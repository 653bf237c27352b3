import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { openConversation } from '../e2e/conversation';
import { signIn } from '../e2e/signIn';
import { startWorkbench } from '../e2e/workbench';
import type { Figure } from './index';

const QUESTIONS = 20;
const ANSWER = '好，就这么写。';

/** How many characters a model has to read for one more short question in a long conversation. */
export async function longConversation(): Promise<readonly Figure[]> {
  const sizes: number[] = [];
  const model = createServer(async (request, response) => {
    const { messages } = (await json(request)) as { messages: unknown };
    sizes.push(JSON.stringify(messages).length);
    const choices = [{ delta: { content: ANSWER }, finish_reason: 'stop' }];
    response.end(`data: ${JSON.stringify({ choices })}\n\n`);
  }).listen(0, '127.0.0.1');
  await once(model, 'listening');
  const { port } = model.address() as AddressInfo;
  const workbench = await startWorkbench({
    env: { INKLOOM_MODEL_URL: `http://127.0.0.1:${port}/v1`, INKLOOM_MODEL_NAME: 'recorder' },
  });
  await signIn(workbench);
  const conversation = await openConversation(workbench, '长谈');
  let first = 0;
  let last = 0;
  for (let i = 1; i <= QUESTIONS; i++) {
    const asked = sizes.length;
    const answer = await conversation.run(await conversation.queue(`第 ${i} 章的结尾留什么悬念？`));
    if (answer !== ANSWER) throw new Error(`The model was not heard: ${answer}`);
    last = sizes[asked] ?? 0;
    first ||= last;
  }
  await workbench.stop();
  model.close();
  console.error(`第 1 个短问题 ${first} 字符，第 ${QUESTIONS} 个 ${last} 字符`);
  return [{ name: '第二十个短问题让模型读的字符，相对于第一个', figure: last / first, goal: 1.85 }];
}
