import type { Page } from 'playwright-core';
import { teachModel } from '../e2e/conversation';
import { signIn } from '../e2e/signIn';
import { startWorkbench } from '../e2e/workbench';
import type { Figure } from './index';
import { FIRST_WORK, LONG_WORK, manyWorks } from './manyWorks';
import { middleOf } from './measure';

const RUNS = 5;
const ANSWER = '雾散了。';

/** From Enter in a new conversation of the work until the answer begins to stand there. */
async function ask(page: Page, work: string): Promise<number> {
  // The button shows once the pointer is over the row.
  await page.locator(`[aria-label="在${work}中新建对话"]`).dispatchEvent('click');
  await page.getByRole('heading', { name: `想在 ${work} 中写些什么` }).waitFor();
  await page.getByRole('textbox', { name: '任务指令' }).fill('写开头');
  const time = await page.evaluate(
    (first) =>
      new Promise<number>((resolve) => {
        let pressed = 0;
        const look = () => {
          const text = document.querySelector('.msg-ai .msg-text')?.textContent ?? '';
          if (text.includes(first)) resolve(performance.now() - pressed);
          else requestAnimationFrame(look);
        };
        const field = document.activeElement;
        pressed = performance.now();
        const enter = { key: 'Enter', code: 'Enter', bubbles: true, cancelable: true };
        field?.dispatchEvent(new KeyboardEvent('keydown', enter));
        look();
      }),
    ANSWER.slice(0, 1),
  );
  await page.getByRole('button', { name: '复制回复' }).waitFor();
  return time;
}

/** What the size of a work costs whoever waits for an answer. */
export async function firstCharacter(): Promise<readonly Figure[]> {
  const workbench = await startWorkbench({
    userData: await manyWorks(),
    env: { INKLOOM_SERVICE_CONTROL: '1' },
  });
  const { page, stop } = workbench;
  await signIn(workbench);
  await teachModel(workbench, '写开头', [{ text: ANSWER }]);
  const pairs: { readonly small: number; readonly long: number }[] = [];
  for (let run = 0; run <= RUNS; run++) {
    const small = await ask(page, FIRST_WORK.name);
    pairs.push({ small, long: await ask(page, LONG_WORK.name) });
  }
  await stop();
  // The first one of each work makes its files.
  const measured = pairs.slice(1);
  const [small, long] = (['small', 'long'] as const).map((kind) =>
    Math.round(middleOf(measured.map((pair) => pair[kind]))),
  );
  console.error(`回车到第一个字：三千章 ${long} ms，小作品 ${small} ms`);
  return [
    {
      name: '回车到第一个字，三千章相对于小作品',
      figure: middleOf(measured.map((pair) => pair.long / pair.small)),
      goal: 1.3,
    },
  ];
}
