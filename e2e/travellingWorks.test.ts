import { readdirSync } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { unpackZip } from '../host/packages/unpackZip';
import { RUN_TOKEN_PREFIX } from '../shared/records/aiAccess';
import { runCommand, teachModel } from './conversation';
import { signIn } from './signIn';
import { startWorkbench, type Workbench } from './workbench';

let workbench: Workbench;
afterAll(() => workbench?.stop());

const SECRETS = new RegExp(`${RUN_TOKEN_PREFIX}|iks_[0-9a-f]|Bearer [\\w-]{20}`);

test('works from the browser come down to an empty machine, and leave it as a package for a helper', async () => {
  workbench = await startWorkbench({ env: { INKLOOM_SERVICE_CONTROL: '1' } });
  const { page, userData } = workbench;
  await teachModel(workbench, '接着写', [
    { tools: [runCommand('env; echo 雾 > 第三章.md')] },
    { text: '第三章有了。' },
  ]);

  await signIn(workbench, '用样例账号看看云端作品');
  const notice = page.getByRole('dialog', { name: '云端作品' });
  await notice.getByText('《渡口伞匠》、《半夜来电》已复制到这台电脑。').waitFor();
  await notice.getByRole('button', { name: '知道了' }).click();
  // The copies stand before the works in the cloud.
  await page.getByRole('button', { name: '开篇' }).first().click();
  await page.getByText('前两章写好了，在「正文」里。').waitFor();
  await page.getByRole('textbox', { name: '任务指令' }).fill('接着写');
  await page.keyboard.press('Enter');
  await page.getByText('第三章有了。').waitFor();
  // It stands there before it is on the disk.
  await page.getByRole('button', { name: '停止任务' }).waitFor({ state: 'detached' });

  await page.getByRole('button', { name: '渡口伞匠' }).first().click({ button: 'right' });
  await page.getByRole('menuitem', { name: '打包项目日志' }).click();
  await page.getByText('项目日志已打包：项目日志-渡口伞匠-').waitFor();
  const folder = join(userData, 'quenda-workspace', 'projects', '渡口伞匠');
  const [name = ''] = readdirSync(folder).filter((file) => file.endsWith('.zip'));
  const unpacked = join(userData, 'unpacked');
  await unpackZip(join(folder, name), unpacked, { accept: () => true });
  const texts = new Map<string, string>();
  for (const entry of await readdir(unpacked, { recursive: true, withFileTypes: true })) {
    if (entry.isFile()) texts.set(entry.name, await readFile(join(entry.path, entry.name), 'utf8'));
  }
  expect(texts.get('项目日志.md')).toMatch(/## 1\. 开篇.*前两章写好了.*接着写.*第三章有了。/s);
  expect([...texts].filter(([, text]) => SECRETS.test(text)).map(([file]) => file)).toEqual([]);
});
