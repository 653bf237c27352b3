import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { runVerifier, validateVerifierScript } from './goalVerifier';

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'inkloom-goal-'));
});
afterAll(() => rm(folder, { recursive: true }));

const run = async (script: string) => {
  await writeFile(join(folder, 'verify.mjs'), script);
  return runVerifier({ projectFolder: folder, scriptRelPath: 'verify.mjs' });
};

test('a script is heard through its first line that is an object, and sees nothing of the host', async () => {
  process.env.INKLOOM_MODEL_KEY = 'sk-secret';
  const answer = await run(`console.log('在数章节');
    console.log('[1]');
    console.log(JSON.stringify({ done: 'true', stop: true, metrics: [1], reason: process.env.INKLOOM_MODEL_KEY ?? process.cwd() }));
    console.log('{"done":true}');`);
  delete process.env.INKLOOM_MODEL_KEY;
  expect(answer).toEqual({ done: false, stop: true, metrics: null, reason: folder });
});

test.each([
  ['console.log("[1]")', '验收脚本未输出合法的一行 JSON。'],
  ['console.log("{}"); process.exit(3)', '验收脚本退出码 3：无 stderr'],
  ['console.error(" 缺文件 "); process.exit(1)', '验收脚本退出码 1：缺文件'],
])('%s fails with %s', async (script, reason) => {
  await expect(run(script)).rejects.toThrow(reason);
});

test('a script that is not there is named', async () => {
  const script = { projectFolder: folder, scriptRelPath: '验收/没有.mjs' };
  await expect(validateVerifierScript(script)).rejects.toThrow('验收脚本不存在：验收/没有.mjs');
});
