import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { gather } from '../scripts/gather.mjs';
import { startService } from '../scripts/service.mjs';
import { openConversation, runCommand, teachModel } from './conversation';
import { signInByLink } from './signIn';
import { runStart, startWorkbench, type Workbench } from './workbench';

let folder: string;
let service: Awaited<ReturnType<typeof startService>>;
let workbench: Workbench;

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'inkloom-package-'));
  const env = { ...process.env, INKLOOM_SERVICE_CONTROL: '1', INKLOOM_MODEL_URL: '' };
  service = await startService(process.cwd(), join(folder, 'service'), env);
  await gather(process.cwd(), join(folder, 'program'), {
    addresses: { INKLOOM_ACCOUNT_BASE_URL: service.address },
  });
});
afterAll(async () => {
  await workbench?.stop();
  service?.stop();
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
});

test('the gathered program holds no source, knows its service, signs in and completes a run', async () => {
  const app = join(folder, 'program', 'app');
  const files = readdirSync(app, { recursive: true, encoding: 'utf8' });
  expect(files.filter((path) => /\.(map|tsx?)$|(^|\/)kit[-.]/.test(path))).toEqual([]);
  expect(existsSync(join(app, 'node_modules', 'react'))).toBe(false);
  expect(readFileSync(join(app, 'out', 'host', 'index.mjs'), 'utf8')).not.toContain(process.cwd());

  const start = {
    entry: join(app, 'out', 'host', 'index.mjs'),
    userData: join(folder, 'data'),
    env: {
      INKLOOM_PACKAGED: '1',
      INKLOOM_DESKTOP_UI_URL: 'local',
      INKLOOM_AUTHORIZATION_BASE_URL: 'https://account.inkloom.example',
      INKLOOM_SERVICE_KEY: service.key,
    },
  };
  workbench = await startWorkbench(start);
  await signInByLink(
    workbench,
    service.address,
    (link) => runStart({ ...start, args: [link] }).exited,
  );

  const steps = [{ tools: [runCommand('echo 雾很大 > 开头.md')] }, { text: '写好了。' }];
  await teachModel(workbench, '写开头', steps);
  const conversation = await openConversation(workbench, '雾渡');
  expect(await conversation.run(await conversation.queue('写开头'))).toBe('写好了。');
  const chapter = join(conversation.project.folderPath, '开头.md');
  expect(readFileSync(chapter, 'utf8')).toBe('雾很大\n');
});
