import { readFile, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { expect, test } from 'vitest';
import type { RunArtifact } from '../../shared/records/run';
import type { RunEvent } from '../../shared/records/runEvent';
import type { Page } from '../channels';
import { normalizeOpenClawYieldedArtifactContent } from './handOffNotice';
import { createProject } from './newProject';
import { listProjects } from './projectList';
import {
  listProjectArtifacts,
  projectArtifactPath,
  publishRunEvent,
  readRunEvents,
  saveProjectArtifact,
  sendAgentRunEvent,
} from './runRecords';

const at = '2030-01-01T00:00:00.000Z';

test('an event is stored once and then pushed; a delta is only pushed', async () => {
  const project = await createProject({ name: '雾渡' });
  const pushed: string[] = [];
  const page = {
    isDestroyed: () => false,
    send: (channel: string) => pushed.push(channel),
  } as unknown as Page;
  const events: RunEvent[] = [];
  const trace: RunEvent = { type: 'model-trace', at, items: [] };
  await publishRunEvent(project, 'run-1', events, page, trace);
  sendAgentRunEvent(page, 'run-1', { type: 'assistant-delta', at, messageId: 'm', delta: '雾' });
  expect(pushed).toEqual(['runs:event', 'runs:modelTrace', 'runs:event']);
  expect(events).toEqual([trace]);
  expect(await readRunEvents(project.id, 'run-1')).toEqual([trace]);

  const gone = { isDestroyed: () => true } as unknown as Page;
  await publishRunEvent(project, 'run-1', events, gone, trace);
  await expect(publishRunEvent(project, '..', events, page, trace)).rejects.toThrow('Invalid id');
  expect(pushed).toHaveLength(3);
  expect(await readRunEvents(project.id, 'run-1')).toHaveLength(2);
});

test('results list newest first; hidden and damaged ones are left out', async () => {
  const project = await createProject({ name: '旧渡' });
  await createProject({ name: '新渡' });
  const artifact = (id: string, rest: Partial<RunArtifact> = {}): RunArtifact => ({
    id,
    title: '',
    kind: 'assistant-response',
    content: '雾',
    createdAt: `2030-01-0${id}T00:00:00.000Z`,
    source: 'codex',
    ...rest,
  });
  const handOff = '{"payloads": [], "meta": {"yielded": true}}';
  await saveProjectArtifact(project, artifact('1', { content: handOff }));
  await saveProjectArtifact(project, artifact('2'));
  await saveProjectArtifact(project, artifact('3', { visibility: 'hidden' }));
  await writeFile(projectArtifactPath(project, '4'), '{"id": 4}');
  await writeFile(`${dirname(projectArtifactPath(project, '5'))}/5.json`, '{');

  const listed = await listProjectArtifacts(project.id);
  expect(listed.map(({ id }) => id)).toEqual(['2', '1']);
  expect(listed[1]?.content).toMatch(/^OpenClaw 已调用原生子 Agent.*\n\n当前返回的是/);
  expect(await readFile(projectArtifactPath(project, '1'), 'utf8')).toContain('yielded');
  expect((await listProjects())[0]?.id).toBe(project.id);
  expect(await listProjectArtifacts('nowhere')).toEqual([]);
});

test.each([
  '{"payloads": [1], "meta": {"yielded": true}}',
  '{"payloads": [], "meta": {"yielded": true, "finalAssistantVisibleText": "好"}}',
  '{"payloads": [], "meta": {"yielded": 1}}',
  '{"payloads": [], "yielded"',
])('the reply %j is shown as it is', (content) => {
  expect(normalizeOpenClawYieldedArtifactContent(content)).toBe(content);
});
