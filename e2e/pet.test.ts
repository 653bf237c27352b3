import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { runCommand, teachModel } from './conversation';
import { signIn } from './signIn';
import { startWorkbench, until, type Workbench } from './workbench';

const userData = mkdtempSync(join(tmpdir(), 'inkloom-window-'));
const options = { userData, env: { INKLOOM_SERVICE_CONTROL: '1' } };
let workbench: Workbench;
beforeAll(async () => {
  workbench = await startWorkbench(options);
  await signIn(workbench);
});
afterAll(async () => {
  await workbench?.stop();
  rmSync(userData, { recursive: true, force: true, maxRetries: 10 });
});

const findPet = () =>
  until('the pet', () =>
    workbench.browser
      .contexts()[0]
      ?.pages()
      .find((page) => page.url().endsWith('/pet.html')),
  );
const setPet = (enabled: boolean) =>
  workbench.page.evaluate((on) => window.quenda?.setPetEnabled(on), enabled);
const sizeOf = (pet: Page) => pet.evaluate(() => [innerWidth, innerHeight]);
const mood = (pet: Page, name: string) => pet.getByRole('img', { name: `桌宠状态：${name}` });

test('the pet shows how the run is going', async () => {
  await setPet(true);
  const pet = await findPet();
  await mood(pet, 'idle').waitFor();
  expect(await sizeOf(pet)).toEqual([180, 230]);

  await teachModel(workbench, '写第一章', [
    { tools: [runCommand('sleep 4')] },
    { text: '写好了。' },
  ]);
  const { page } = workbench;
  await page.getByRole('textbox', { name: '任务指令' }).click();
  await page.keyboard.type('写第一章');
  await page.keyboard.press('Enter');
  await mood(pet, 'running').waitFor();
  await pet.getByTitle(/ \/ 写第一章/).waitFor();
  if (process.env.SHOT) await pet.screenshot({ path: `${process.env.SHOT}-run.png` });
  await mood(pet, 'jumping').waitFor();
  await mood(pet, 'idle').waitFor();

  await page.keyboard.type('再写第一章');
  await page.keyboard.press('Enter');
  await mood(pet, 'running').waitFor();
  await page.getByRole('button', { name: '停止任务' }).click();
  await mood(pet, 'idle').waitFor();

  const service = await page.evaluate(() => window.quenda?.siteBaseUrl);
  const fault = { path: '/v1/chat', status: 403, error: '这里不能写。', times: 20 };
  await fetch(`${service}/__control/fault`, { method: 'POST', body: JSON.stringify(fault) });
  await page.keyboard.type('写第二章');
  await page.keyboard.press('Enter');
  await mood(pet, 'failed').waitFor();
});

test('it is dragged, scaled, and talks of nothing but what one tells it', async () => {
  const pet = await findPet();
  const before = await pet.evaluate(() => [screenX, screenY]);
  await pet.mouse.move(90, 110);
  await pet.mouse.down();
  await pet.mouse.move(110, 115, { steps: 4 });
  await mood(pet, 'running-right').waitFor();
  await pet.mouse.up();
  await mood(pet, 'failed').waitFor();
  const place = () => pet.evaluate(() => [screenX, screenY]);
  // The window follows the hand, on a busy machine a while later.
  await expect.poll(place).not.toEqual(before);
  const left = await until('its rest', async () => {
    const seen = await place();
    await pet.waitForTimeout(500);
    return `${await place()}` === `${seen}` ? seen : undefined;
  });

  // A menu may take the release: whoever comes back later holds nothing any more.
  await pet.mouse.move(90, 110);
  await pet.mouse.down();
  const mouse = await pet.context().newCDPSession(pet);
  const free = { type: 'mouseMoved', buttons: 0, y: 120 } as const;
  for (const x of [100, 110, 120]) await mouse.send('Input.dispatchMouseEvent', { ...free, x });
  await mouse.detach();
  await mood(pet, 'failed').waitFor();
  expect(await place()).toEqual(left);
  await pet.mouse.up();

  await pet.mouse.move(90, 110);
  await pet.mouse.down();
  await pet.mouse.up();
  await pet.getByRole('button', { name: '今天写什么？' }).click();
  await pet.getByText('今天已聊 1/20').waitFor();
  // One goes on talking without a click.
  await pet.locator('input:focus').waitFor();
  await pet.keyboard.type('写不动了');
  await pet.keyboard.press('Enter');
  await pet.getByText('今天已聊 2/20').waitFor();
  if (process.env.SHOT) await pet.screenshot({ path: `${process.env.SHOT}-chat.png` });
  await pet.getByRole('button', { name: '收起聊天' }).click();
  await pet.getByTitle('点我聊天').waitFor();
  if (process.env.SHOT) await pet.screenshot({ path: `${process.env.SHOT}-says.png` });
});

test('it is back after a restart, and gone when its author puts it away', async () => {
  await workbench.stop();
  workbench = await startWorkbench(options);
  const pet = await findPet();
  await mood(pet, 'idle').waitFor();
  expect(await sizeOf(pet)).toEqual([180, 230]);
  const closed = pet.waitForEvent('close');
  await setPet(false);
  await closed;
});
