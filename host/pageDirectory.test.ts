import { expect, test, vi } from 'vitest';
import { desktop } from './desktop/port';

vi.mock('./paths', () => ({
  isDev: false,
  localPageAddress: () => 'file:///app/dist/index.html',
}));
const { isTrustedPage } = await import('./pageDirectory');
const { serveRelease } = await import('./releases/servedReleases');

const RELEASE = 'https://a.cn/desktop/releases/1/';
let answer: (request: Request) => Promise<Response>;
const passOn = vi.fn(async () => new Response('the web'));
Object.assign(desktop, {
  protocol: {
    handle: (_scheme: string, handler: typeof answer) => {
      answer = handler;
    },
  },
  net: { fetch: passOn },
});

test('only a release that the host serves itself is trusted, and of it only what was signed', async () => {
  expect(isTrustedPage(`${RELEASE}index.html`)).toBe(false);
  const files = new Map([['第一 页.js', 'digest']]);
  serveRelease({ directory: RELEASE, files }, async (digest) => Buffer.from(`bytes of ${digest}`));

  const script = await answer(new Request(`${RELEASE}第一 页.js?v=1`));
  expect(await script.text()).toBe('bytes of digest');
  expect(script.headers.get('Content-Type')).toMatch('text/javascript');
  for (const other of ['other.js', '', '%E7', '..%2f1/第一 页.js']) {
    expect((await answer(new Request(RELEASE + other))).status).toBe(404);
  }
  expect(passOn).not.toHaveBeenCalled();
  const outside = new Request('https://a.cn/desktop/releases/10/index.html');
  expect(await (await answer(outside)).text()).toBe('the web');
  expect(passOn).toHaveBeenCalledWith(outside, { bypassCustomProtocolHandlers: true });
});

test.each([
  ['file:///app/dist/index.html', true],
  ['file:///app/dist/index.html?desktop#account-migration', true],
  ['file:///app/dist/other.html', false],
  ['http://127.0.0.1:5178/', false],
  [`${RELEASE}index.html?desktop`, true],
  [`${RELEASE}%2E%2E/2/index.html`, false],
  ['https://a.cn/desktop/releases/2/index.html', false],
  ['https://a.cn/desktop/', false],
])('an installed workbench trusts %j: %s', (address, trusted) => {
  expect(isTrustedPage(address)).toBe(trusted);
});
