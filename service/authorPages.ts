import { Hono } from 'hono';
import { html } from 'hono/html';
import { type Content, htmlPage } from './htmlPage';
import { refuse } from './refusal';
import { grantTask, type LastReader, SIGNED_WORK } from './rewards';
import type { Store } from './store';

const note = (text: string): Content => html`<p class="muted">${text}</p>`;

/** The pages that the workbench opens in the author's browser. */
export const authorPageRoutes = (store: Store, lastReader: LastReader, address: string) =>
  new Hono()
    .use(async (c, next) => {
      await next();
      c.header('X-Frame-Options', 'DENY');
    })
    .get('/profile', (c) =>
      c.html(
        htmlPage(
          '账号',
          note('账号由这台电脑上的本机服务保管。名字和头像在工作台左下角的「个人信息」里修改。'),
        ),
      ),
    )
    .get('/docs/', (c) =>
      c.html(
        htmlPage(
          '使用手册',
          html`${note('新建项目后，在中间的对话里说出想写什么，写作助手会直接在作品文件夹里写。')}
            ${note('写作助手改过的文件列在回复下面，可以逐个查看、撤销和恢复。')}
            ${note('右侧打开的文稿先供阅读，点它右上角的书本图标就可以修改；输入「/」选择技能，输入「@」引用文件。')}`,
        ),
      ),
    )
    .get('/feedback', (c) =>
      c.html(
        htmlPage(
          '反馈问题',
          note('某次任务出错时，点那条回复下面的反馈按钮，诊断信息会保存在这台电脑的本机服务里。'),
        ),
      ),
    )
    .get('/i/:code', (c) =>
      c.html(
        htmlPage(
          '好友邀请',
          html`${note('登录工作台后，在「邀请好友」里填写这个邀请码：')}
            <strong class="num">${c.req.param('code')}</strong>`,
        ),
      ),
    )
    .get('/claim/signing', (c) =>
      c.html(
        htmlPage(
          '登记签约作品',
          html`${note('作品已经签约？登记后奖励会发到你的工作台账号。')}
            <form method="post">
              <button class="btn btn-primary btn-wide">登记</button>
            </form>`,
        ),
      ),
    )
    .post('/claim/signing', (c) => {
      if (c.req.header('Origin') !== address) throw refuse(403, '请在登记页里确认。');
      const { account } = lastReader;
      if (!account) throw refuse(409, '请先在工作台里打开「算力加油站」。');
      grantTask(account, SIGNED_WORK);
      store.save();
      return c.html(htmlPage('已登记', note('奖励已到账，可以回到工作台了。')));
    });
