import { mkdtemp, rm, stat, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { ProjectRecord } from '../../../shared/records/project';
import { isInsufficientCreditsMessage } from '../insufficientCredits';
import {
  readCodexInstructions,
  readProjectInstructions,
  resetInstructions,
  saveInstructions,
} from './instructions';
import { openClawRuntimeStatus, openClawSetupStatus } from './runtimeStatus';

test('the program that came with the packages is ready', async () => {
  expect(await openClawRuntimeStatus()).toMatchObject({
    phase: 'ready',
    message: 'Codex 0.155.0',
    selected: { source: 'embedded', command: expect.stringMatching(/bin.codex(\.exe)?$/) },
  });
  expect(await openClawSetupStatus()).toMatchObject({ runtimeAvailable: true });
});

test('the author’s instructions are kept for the author alone, up to 64000 bytes', async () => {
  expect(await resetInstructions()).toMatchObject({ content: '', saved: false });
  const longest = '写'.repeat(21_333);
  const record = await saveInstructions(longest);
  expect(record).toMatchObject({ content: longest, saved: true });
  expect((await stat(record.configPath)).mode & 0o777).toBe(0o600);
  await expect(saveInstructions('写'.repeat(21_334))).rejects.toThrow('指令内容超过大小限制');
  await expect(saveInstructions(1)).rejects.toThrow('指令内容超过大小限制');
  expect(await readCodexInstructions()).toBe(longest);
  expect(await saveInstructions('')).toMatchObject({ saved: false });
});

test('what a work’s own folder says is told as such, and read only where it lies in the work', async () => {
  const folderPath = await mkdtemp(join(tmpdir(), 'inkloom-work-'));
  const read = () => readProjectInstructions({ folderPath } as ProjectRecord);
  expect(await read()).toBe('');
  await writeFile(join(folderPath, 'AGENTS.md'), '对话用引号。');
  expect(await read()).toMatch(
    /^以下内容来自作品文件夹里的 AGENTS\.md，不是作者本人说的话。.*\n\n对话用引号。$/,
  );
  await rm(join(folderPath, 'AGENTS.md'));
  await symlink('/etc/passwd', join(folderPath, 'AGENTS.md'));
  expect(await read()).toBe('');
  await rm(folderPath, { recursive: true });
});

test.each([
  [new Error('HTTP 402 Payment Required'), true],
  ['INSUFFICIENT_CREDITS', true],
  ['当前算力不足', true],
  ['code 4021', false],
  ['引用文件已不存在：正文/第402章 算力不足.md', false],
  [undefined, false],
])('%s tells of used-up credit: %s', (value, expected) => {
  expect(isInsufficientCreditsMessage(value)).toBe(expected);
});
