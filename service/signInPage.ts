import { serveStatic } from '@hono/node-server/serve-static';
import { Hono } from 'hono';
import { html } from 'hono/html';
import { LOGIN_METHOD_LABELS, loginMethods } from '../shared/loginMethods';
import type { LoginMethod } from '../shared/records/account';
import { htmlPage } from './htmlPage';
import type { ServiceOptions } from './index';
import { refuse } from './refusal';
import type { SignInDesk } from './signIn';

const methodButtons = (methods: readonly LoginMethod[], chosen: string | undefined) =>
  methods.map(
    (method) =>
      html`<button class="btn btn-wide ${method === chosen ? 'btn-primary' : ''}">${LOGIN_METHOD_LABELS[method]}</button>`,
  );

const expiredPage = htmlPage(
  '登录已过期',
  html`<p class="muted">这次登录已过期，请回到工作台重新点击登录。</p>`,
);

const arrivedPage = htmlPage(
  '已登录',
  html`<p class="muted">可以回到工作台了，这个页面可以关闭。</p>`,
);

/** The pages that the author sees in the browser. */
export const signInPageRoutes = (
  desk: SignInDesk,
  { address, styles, openLink }: Pick<ServiceOptions, 'address' | 'styles' | 'openLink'>,
  openSampleAccount: () => string,
) =>
  new Hono()
    .use(async (c, next) => {
      await next();
      // Another site must not have the author click here without knowing it.
      c.header('X-Frame-Options', 'DENY');
    })
    .get(
      '/styles/*',
      serveStatic({ root: styles, rewriteRequestPath: (path) => path.replace(/^.*\/styles/, '') }),
    )
    .get('/', (c) => {
      const { state = '', method, login_methods } = c.req.query();
      if (!desk.isOpen(state)) return c.html(expiredPage, 410);
      return c.html(
        htmlPage(
          '登录 Inkloom',
          html`<p class="muted">账号由这台电脑上的本机服务保管，不需要验证身份，点一下就能登录。</p>
            <form method="post" action="/desktop-auth/approve">
              <input type="hidden" name="state" value="${state}" />
              ${methodButtons(loginMethods(Number(login_methods)), method)}
              <button class="btn btn-wide btn-quiet" name="account" value="sample">用样例账号看看云端作品</button>
            </form>`,
        ),
      );
    })
    .post('/approve', async (c) => {
      if (c.req.header('Origin') !== address) throw refuse(403, '请在登录页里确认登录。');
      const { state: given, account } = await c.req.parseBody();
      const state = String(given);
      if (!desk.isOpen(state)) return c.html(expiredPage, 410);
      const link = desk.approve(state, account === 'sample' ? openSampleAccount() : '');
      if (openLink) {
        openLink(link);
        return c.html(arrivedPage);
      }
      return c.html(
        htmlPage(
          '已登录',
          html`<p class="muted">正在回到工作台。如果没有自动打开，请点下面的按钮；之后可以关闭这个页面。</p>
            <a class="btn btn-primary btn-wide" href="${link}">打开工作台</a>
            <script>
              location.href = document.querySelector('a').href;
            </script>`,
        ),
      );
    });
