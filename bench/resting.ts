import { startWorkbench } from '../e2e/workbench';
import type { Figure } from './index';
import { LONG_WORK, manyWorks } from './manyWorks';
import { clearMemory, GIVES_BACK, hostMemory, restingShare } from './processes';

const VOLUMES = 30;
/** The threads that read the tree first have ended by then. */
const SETTLED_MS = 15_000;

/** What an open window costs while nobody touches it, with all volumes of a long work unfolded. */
export async function resting(): Promise<readonly Figure[]> {
  const workbench = await startWorkbench({ userData: await manyWorks(), env: GIVES_BACK });
  const { page, stop } = workbench;
  const host = workbench.process.pid as number;
  await page
    .locator('.side-project', { hasText: LONG_WORK.name })
    .locator('.side-sub button')
    .first()
    .click();
  const panel = page.getByRole('button', { name: /展开右侧面板/ });
  if (await panel.isVisible()) await panel.click();
  const row = (path: string) => page.locator(`.tree-row[title="${path}"]`);
  const unfold = async (path: string) => {
    await row(path).waitFor({ state: 'attached' });
    await row(path).evaluate((element) => element instanceof HTMLElement && element.click());
    await page.waitForFunction(
      (title) =>
        document.querySelector(`.tree-row[title="${title}"]`)?.getAttribute('aria-expanded') !==
        'false',
      path,
    );
  };
  await unfold('正文');
  // From the last one up: what lies in a volume pushes those below it out of sight.
  for (let volume = VOLUMES; volume > 0; volume--) await unfold(`正文/第${volume}卷`);
  await page.waitForTimeout(SETTLED_MS);
  const share = await restingShare(host);
  await clearMemory(workbench);
  const memory = hostMemory(host);
  await stop();
  return [
    { name: '展开三十个文件夹后静置，占一个核心', figure: share, goal: 8, unit: '%' },
    { name: '其间主机占的内存', figure: memory, goal: 125, unit: 'MB' },
  ];
}
