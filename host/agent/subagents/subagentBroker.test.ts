import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { AgentRunInput } from '../../../shared/records/run';
import { createProject } from '../../projects/newProject';
import { appendRunEvent } from '../../projects/runRecords';
import { brokerCall } from '../brokers/fileQueue';
import type { AgentRun } from '../run/agentRun';
import { startHostManagedSubagentToolBroker } from './subagentBroker';

let root: string;
beforeAll(async () => {
  root = await mkdtemp(join(tmpdir(), 'inkloom-helpers-'));
});
afterAll(() => rm(root, { recursive: true, force: true }));

test('the agent hears of each job that was not done, what it has written, and of one done before', async () => {
  const project = await createProject({ name: '雾渡' });
  const run = {
    id: 'r',
    project,
    input: { instruction: '审稿', skillNames: [] },
    record: async () => {},
    startBranch: async (
      { clientRunId = '' }: AgentRunInput,
      { title }: { readonly title: string },
    ) => {
      const own = join(project.folderPath, `正文/${title}.md`);
      const input = JSON.stringify({ changes: [{ path: own }] });
      const step = { id: 's', kind: 'tool-call', toolName: 'apply_patch', input } as const;
      await appendRunEvent(project, clientRunId, { type: 'model-trace', items: [step], at: '' });
      if (title !== '第二章') return { content: `${title}没有错字。` };
      // It saw also what the job beside it has written.
      const changes = ['正文/第一章.md', '正文/第二章.md'].map(
        (path) => ({ id: path, action: 'create', status: 'applied', path, diff: '' }) as const,
      );
      await appendRunEvent(project, clientRunId, { type: 'file-change', changes, at: '' });
      throw new Error('fetch failed');
    },
  } as unknown as AgentRun;
  const broker = startHostManagedSubagentToolBroker(run, root, 't');
  const caller = { runId: run.id, parentRunToken: 't' };
  const review = (...titles: readonly string[]) => {
    const tasks = titles.map((title) => ({ title, instruction: '审', idempotencyKey: title }));
    return brokerCall(root, caller, { tasks }, AbortSignal.timeout(60_000));
  };
  expect(await review('第一章', '第二章', '第三章', '第四章', '第五章')).toMatchObject({
    status: 'ok',
    count: 2,
    message: expect.stringMatching(
      /没有完成.*：第二章、第四章、第五章。中断时已经写下：正文\/第二章\.md。/,
    ),
  });
  const again = await review('第一章', '第六章');
  expect(again).toMatchObject({ status: 'ok', details: '第一章没有错字。' });
  expect(again).toMatchObject({
    message: expect.stringMatching(/没有重新执行。要重做.*：第六章。$/),
  });
  expect(await review('第六章')).not.toHaveProperty('message');
  await broker.stop();
});
