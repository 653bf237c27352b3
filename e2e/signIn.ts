import { until, type Workbench } from './workbench';

/** Signs in as an author does: a click in the workbench, another in the page that the browser opens. */
export async function signIn({ page, browser }: Workbench, method = '手机号登录'): Promise<void> {
  await page.getByRole('button', { name: '手机号登录' }).first().click();
  const signInPage = await until('the sign-in page', () =>
    browser
      .contexts()[0]
      ?.pages()
      .find((candidate) => candidate.url().includes('/desktop-auth')),
  );
  await signInPage.getByRole('button', { name: method }).click();
  await page.locator('.side-account').waitFor();
  await signInPage.close();
}
