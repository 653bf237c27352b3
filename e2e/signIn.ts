import type { Page } from 'playwright-core';
import { until, type Workbench } from './workbench';

/** Begins to sign in, and answers the page that the browser opens for it. */
export async function openSignInPage({ page, browser }: Workbench): Promise<Page> {
  // Where a dialog asks for it, the button below it cannot be reached.
  await page.getByRole('button', { name: '手机号登录' }).last().click();
  return until('the sign-in page', () =>
    browser
      .contexts()[0]
      ?.pages()
      .find((candidate) => candidate.url().includes('/desktop-auth')),
  );
}

/** Signs in as an author does: a click in the workbench, another in the page that the browser opens. */
export async function signIn(workbench: Workbench, method = '手机号登录'): Promise<void> {
  const signInPage = await openSignInPage(workbench);
  await signInPage.getByRole('button', { name: method }).click();
  await workbench.page.locator('.side-account').waitFor();
  await signInPage.close();
}

/**
 * The same in an installed program, which opens an https page only: the service at this address takes
 * the click for granted, and the link back is opened as the system would.
 */
export async function signInByLink(
  { page }: Workbench,
  service: string,
  openLink: (link: string) => Promise<unknown>,
): Promise<void> {
  await page.getByRole('button', { name: '手机号登录' }).first().click();
  // The service hears of a sign-in before the workbench waits for a link.
  await until('the sign-in', async () => {
    const state = await page.evaluate(() => window.quenda?.getDesktopAuthState());
    return state?.status === 'signing-in';
  });
  const approved = await fetch(`${service}/__control/approve`, { method: 'POST', body: '{}' });
  const { url } = (await approved.json()) as { url: string };
  await openLink(url);
  await page.locator('.side-account').waitFor();
}
