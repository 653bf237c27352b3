/*
 * Measures key presses in one running workbench under growing load: in the empty composer, after a
 * large paste, in a dialog, and beside a reply that streams in. The steps share the page, so each
 * has to clear away what it left before the next one is timed. The paste itself is timed as well.
 */
import type { Locator } from 'playwright-core';
import { teachModel } from '../e2e/conversation';
import { signIn } from '../e2e/signIn';
import { startWorkbench } from '../e2e/workbench';
import type { Figure } from './index';
import { keyTime } from './keyTime';

/** Until the pasted text is on the screen. */
const pasteTime = (field: Locator, text: string) =>
  field.evaluate(async (element, words) => {
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', words);
    const start = performance.now();
    // An event made by a script inserts nothing by itself; the page's own paste handler has to put
    // the text in. It runs within this call, so its work counts.
    element.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }));
    // A frame callback comes before the painting of its frame; the timeout queued from it lets
    // that frame go first.
    await new Promise((shown) => requestAnimationFrame(() => setTimeout(shown)));
    return performance.now() - start;
  }, text);

/** A key has to be on the screen with the next frame, also while a reply streams in beside it. */
export async function typing(): Promise<readonly Figure[]> {
  const workbench = await startWorkbench({ env: { INKLOOM_SERVICE_CONTROL: '1' } });
  const { page, stop } = workbench;
  await signIn(workbench);
  const composer = page.getByRole('textbox', { name: '任务指令' });
  const alone = await keyTime(composer);

  const pasted = await pasteTime(composer, '雾从河心起来，老桨把灯提高了一寸。\n'.repeat(3000));
  const afterPaste = await keyTime(composer);
  // The 3000 pasted lines must not weigh on the measurements that follow.
  await composer.fill('');

  await page.keyboard.press('Control+Semicolon');
  await page.getByRole('button', { name: '配置' }).last().click();
  const dialog = await keyTime(page.getByRole('textbox', { name: 'Codex AGENTS.md 指令' }));
  // With words in it, the Escape key leaves it open.
  await page.getByRole('button', { name: '取消' }).click();
  await page.keyboard.press('Escape');

  await teachModel(workbench, '慢慢', [{ text: '雾从河心起来，'.repeat(400), delayMs: 50 }]);
  await composer.fill('慢慢写');
  await page.keyboard.press('Enter');
  // These words reach into the second repetition of the sentence, so the reply has begun to arrive
  // when the keys are timed.
  await page.locator('.msg-ai').getByText('雾从河心起来，雾从').waitFor();
  const beside = await keyTime(composer);
  await stop();
  return [
    { name: '在输入框里按一个键', figure: alone, goal: 16, unit: 'ms' },
    { name: '把 3000 行粘贴到输入框', figure: pasted, goal: 200, unit: 'ms' },
    { name: '粘贴之后按一个键', figure: afterPaste, goal: 100, unit: 'ms' },
    { name: '在对话框里按一个键', figure: dialog, goal: 16, unit: 'ms' },
    { name: '回复流入时按一个键', figure: beside, goal: 16, unit: 'ms' },
  ];
}
