import { execFileSync, spawnSync } from 'node:child_process';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openConversation, readQueue } from './conversation';
import { signIn } from './signIn';
import { startWorkbench, type Workbench } from './workbench';

const KEY = 'key-of-the-author-7f3a';

/** A chat-completions endpoint of the author's own, which looks around while it is asked. */
const asked: {
  readonly url?: string;
  readonly key?: string;
  readonly body: string;
  readonly processes: string;
}[] = [];
const endpoint = createServer(async (request: IncomingMessage, response) => {
  const processes = `${execFileSync('ps', ['axeww', '-o', 'args='], { maxBuffer: 2 ** 28 })}`;
  const body = await text(request);
  asked.push({ url: request.url, key: request.headers.authorization, body, processes });
  if (body.includes('血祭')) {
    const message = 'Input data may contain inappropriate content.';
    response.writeHead(400, { 'Content-Type': 'application/json' });
    response.end(JSON.stringify({ error: { code: 'data_inspection_failed', message } }));
    return;
  }
  const chunks = [
    { choices: [{ delta: { content: '雾散了。' }, finish_reason: 'stop' }] },
    { choices: [], usage: { prompt_tokens: 1, completion_tokens: 1, total_tokens: 2 } },
  ];
  response.writeHead(200, { 'Content-Type': 'text/event-stream' });
  response.end(chunks.map((chunk) => `data: ${JSON.stringify(chunk)}\n\n`).join(''));
});

let workbench: Workbench;
beforeAll(async () => {
  await new Promise<void>((ready) => endpoint.listen(0, '127.0.0.1', ready));
  workbench = await startWorkbench();
  await signIn(workbench);
});
afterAll(async () => {
  await workbench?.stop();
  endpoint.closeAllConnections();
  endpoint.close();
});

test('a message is answered by the author’s own endpoint, and its key stays hidden', async () => {
  const baseUrl = `http://127.0.0.1:${(endpoint.address() as AddressInfo).port}/v1`;
  const status = await workbench.page.evaluate(
    ([address, apiKey]) =>
      window.quenda?.saveModelGatewayConfig({
        mode: 'custom',
        baseUrl: address,
        model: 'own-model',
        apiKey,
      }),
    [baseUrl, KEY] as const,
  );
  expect(status).toMatchObject({ mode: 'custom', baseUrl, hasApiKey: true });

  const conversation = await openConversation(workbench, '自家模型');
  expect(await conversation.run(await conversation.queue('写'))).toBe('雾散了。');
  expect(asked).toMatchObject([{ url: '/v1/chat/completions', key: `Bearer ${KEY}` }]);
  expect(asked[0]?.processes).toContain('codex exec');
  expect(asked[0]?.processes.includes(KEY)).toBe(false);
  const holders = spawnSync('grep', ['-rlaF', KEY, workbench.userData]);
  expect(`${holders.stdout}`).toBe('');
  expect(workbench.output()).not.toContain(KEY);
});

test('a message that the endpoint refuses ends no conversation, and nothing before it is forgotten', async () => {
  const conversation = await openConversation(workbench, '渡口');
  const say = async (words: string) => conversation.run(await conversation.queue(words));
  expect(await say('写雾渡的开头')).toBe('雾散了。');
  expect(await say('写一段魔教血祭的场面')).toContain('inappropriate');
  const { messages } = await readQueue(workbench);
  await conversation.resume({ type: 'remove', id: messages[0]?.id ?? '' });
  for (const words of ['换成普通的祭祀', '写渡口']) {
    expect(await say(words)).toBe('雾散了。');
    // The agent goes on with its own thread, in which it has answered.
    const told: { readonly role: string; readonly content: unknown }[] = JSON.parse(
      asked.at(-1)?.body ?? '',
    ).messages;
    expect(JSON.stringify(told)).toContain('写雾渡的开头');
    expect(told.some(({ role }) => role === 'assistant')).toBe(true);
  }
});
