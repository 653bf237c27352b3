import { appendFile, mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { ConversationMessage } from '../../../shared/records/conversation';
import { unpackZip } from '../../packages/unpackZip';
import { appendConversationMessage, createConversation } from '../conversations';
import { createProject } from '../newProject';
import { runDir, saveProjectArtifact } from '../runRecords';
import { projectStateRoot } from '../stateRoots';
import { exportProjectLog } from './exportProjectLog';
import { safeArchiveName } from './projectLog';

test.each([
  ['a/b:c*?', 'a-b-c--'],
  [' \t ', '-'],
  ['  ', '项目'],
  ['雾 \u3000 渡\n', '雾 渡-'],
  ['字'.repeat(80), '字'.repeat(60)],
])('the project %j gives its package the name %j', (name, safe) => {
  expect(safeArchiveName(name)).toBe(safe);
});

const message = (rest: Partial<ConversationMessage>): ConversationMessage => ({
  type: 'message',
  id: 'm',
  role: 'user',
  createdAt: '2030-01-01T08:00:00',
  content: ' 写第一章\n',
  ...rest,
});

test('a package holds the log first, then the records as they are', async () => {
  const project = await createProject({ name: '雾:渡' });
  const root = projectStateRoot(project.id);
  const { id } = await createConversation(project.id, { title: '开篇' });
  const attachments = [
    { kind: 'file', label: ' 大纲.md ' },
    { kind: 'file', label: '人物.md' },
  ] as const;
  const failure = {
    runId: 'r',
    errorCode: 'run_failed',
    failureStage: 'unknown',
    failureReason: '断了',
    feedbackStatus: 'available',
  } as const;
  await appendConversationMessage(project, id, message({ attachments }));
  await appendConversationMessage(
    project,
    id,
    message({ role: 'assistant', createdAt: '昨天', content: ' ', failure }),
  );
  await saveProjectArtifact(project, {
    id: 'r',
    title: '第一章',
    kind: 'writing',
    content: '',
    createdAt: '2030-01-01T08:00:00',
    source: 'codex',
  });
  await mkdir(join(root, 'index/.深'), { recursive: true });
  await writeFile(join(root, '项目日志-旧.zip'), '旧');
  await writeFile(join(root, 'index/.深/项目日志-旧.zip'), '旧');
  await writeFile(join(root, '空.txt'), '');
  await mkdir(join(root, 'copies'));
  await writeFile(join(root, 'copies/全书'), '雾');

  const { filePath, entries, bytes } = await exportProjectLog(project.id);

  expect((await readFile(filePath)).length).toBe(bytes);
  const unpacked = join(root, '..', 'unpacked');
  const names: string[] = [];
  await unpackZip(filePath, unpacked, { accept: ({ path }) => names.push(path) > 0 });
  const [first, ...others] = names;
  expect(others).toHaveLength(entries - 1);
  const [top = ''] = first?.split('/') ?? [];
  expect(top).toMatch(/^项目日志-雾-渡-\d{8}-\d{6}$/);
  expect(first).toBe(`${top}/项目日志.md`);
  expect(others).not.toContain(`${top}/项目日志-旧.zip`);
  expect(others.join()).not.toContain('全书');

  const read = (path: string) => readFile(join(unpacked, top, path), 'utf8');
  expect(await read('index/.深/项目日志-旧.zip')).toBe('旧');
  expect(await read('空.txt')).toBe('');
  expect(await read('project.json')).toBe(await readFile(join(root, 'project.json'), 'utf8'));
  const log = await read('项目日志.md');
  expect(log).toContain('# 项目日志 · 雾:渡\n\n- 项目 ID：雾-渡\n');
  expect(log).toContain('- 对话数：1\n\n## 1. 开篇\n');
  expect(log).toContain(
    '- 消息数：2\n\n### 用户 · 2030-01-01 08:00:00\n\n写第一章\n\n附件：大纲.md、人物.md\n\n' +
      '### 助手 · 昨天\n\n（无正文）\n\n> 失败：run_failed（unknown）\n> 原因：断了\n\n' +
      '## 产物清单\n\n- 2030-01-01 08:00:00 · 第一章（writing）\n\n## 原始文件\n',
  );
  expect(log.endsWith('进一步排查。\n')).toBe(true);
  expect((await readdir(project.folderPath)).filter((name) => name.endsWith('.tmp'))).toEqual([]);
});

test('a run that writes on meanwhile spoils nothing', async () => {
  const project = await createProject({ name: '正在写' });
  const log = join(runDir(project, 'run'), 'events.jsonl');
  await mkdir(runDir(project, 'run'), { recursive: true });
  await writeFile(log, 'x'.repeat(20_000_000));
  let isDone = false;
  const exporting = exportProjectLog(project.id).finally(() => {
    isDone = true;
  });
  while (!isDone) await appendFile(log, 'y'.repeat(1000));
  const { filePath } = await exporting;
  await unpackZip(filePath, join(projectStateRoot(project.id), 'all'), { accept: () => true });
  await expect(exportProjectLog('没有')).rejects.toThrow('Project not found: 没有');
});
