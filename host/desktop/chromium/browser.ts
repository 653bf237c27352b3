import { type ChildProcess, spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import type { Readable, Writable } from 'node:stream';
import type Protocol from 'devtools-protocol';
import { inTurn } from '../../../shared/inTurn';
import { DevToolsConnection, type DevToolsSession } from './devtools';

type TargetInfo = Protocol.Target.TargetInfo;

export interface BrowserOptions {
  readonly program: string;
  /** The browser's own profile folder. */
  readonly profile: string;
  readonly headless: boolean;
  readonly background: string;
  /** Start arguments that the browser understands as they are. */
  readonly args: readonly string[];
}

/** The browser reads the names of files in the system's character set, and they are UTF-8. */
function browserEnvironment(): NodeJS.ProcessEnv {
  const { LC_ALL, LC_CTYPE, LANG } = process.env;
  const isUtf8 = /utf-?8/i.test(LC_ALL || LC_CTYPE || LANG || '');
  return isUtf8 ? process.env : { ...process.env, LC_ALL: 'C.UTF-8' };
}

/** The browser does not tell beforehand which page will stand in such a window. */
const APPLICATION = 'application';

const ORDINARY = { url: 'about:blank', newWindow: true };

const OFFLINE = { offline: true, latency: 0, downloadThroughput: 0, uploadThroughput: 0 };

export interface PageTarget {
  readonly info: TargetInfo;
  readonly session: DevToolsSession;
}

/**
 * The browser program behind the windows. Each of ours is an application window: an ordinary one has
 * tabs and an address, and keeps some shortcuts for itself. Only a start of the program opens such a
 * window; while the browser runs, another start hands its wish over to it.
 */
export class Browser {
  readonly connection: DevToolsConnection;
  readonly exited: Promise<void>;
  readonly #process: ChildProcess;
  readonly #expected = new Map<string, (page: PageTarget) => void>();
  readonly #pages = new Map<string, DevToolsSession>();
  readonly #firstPage: Promise<PageTarget>;
  readonly #address: string;
  #firstPageTaken = false;
  #isClosing = false;

  constructor(private readonly options: BrowserOptions) {
    this.#address = `data:text/html,<title>Inkloom</title><style>html{background:${encodeURIComponent(options.background)}}</style>`;
    this.#process = spawn(options.program, browserArguments(options, this.#address), {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
      env: browserEnvironment(),
      // Ctrl-C in the terminal is the host's to handle: it closes the windows in order.
      detached: true,
    });
    const [, , , input, output] = this.#process.stdio;
    this.connection = new DevToolsConnection(input as Writable, output as Readable);
    this.exited = new Promise<void>((resolve) => {
      this.#process.once('exit', () => resolve());
      this.#process.once('error', () => resolve());
    }).then(() => {
      if (this.#isClosing || !this.#expected.has(APPLICATION)) return;
      console.error(`浏览器没有启动，请单独运行它查看原因：${options.program}`);
      process.exitCode = 1;
    });
    this.#firstPage = this.#expectPage(APPLICATION);
    this.#attachToPages();
  }

  /** A page for a new window, still empty. */
  async openPage(options: { readonly hidden: boolean }): Promise<PageTarget> {
    if (!this.#firstPageTaken && !options.hidden) {
      this.#firstPageTaken = true;
      return this.#firstPage;
    }
    if (options.hidden) return this.#createPage({ url: 'about:blank', hidden: true });
    // Without a screen, a start of the program would be a browser of its own.
    return this.options.headless ? this.openOutside() : this.#openApplication();
  }

  /** An ordinary browser window, still empty, which will have nothing of ours in it. */
  openOutside(): Promise<PageTarget> {
    return this.#createPage(ORDINARY);
  }

  async close(): Promise<void> {
    this.#isClosing = true;
    const patience = setTimeout(() => this.#process.kill('SIGKILL'), 3000);
    // A page that ends with its browser hears nothing of it, and loses what it had yet to keep.
    await Promise.race([this.exited, Promise.all([...this.#pages.values()].map(closePage))]);
    this.connection.browser.tell('Browser.close');
    await this.exited;
    clearTimeout(patience);
  }

  #expectPage = (key: string): Promise<PageTarget> =>
    new Promise((resolve) => this.#expected.set(key, resolve));

  /** Whoever comes before an application's page would be taken for it. */
  #openApplication = (): Promise<PageTarget> =>
    inTurn(this, async () => {
      await this.#firstPage;
      const page = this.#expectPage(APPLICATION);
      const args = commonArguments(this.options, this.#address);
      const start = spawn(this.options.program, args, {
        stdio: 'ignore',
        env: browserEnvironment(),
      });
      const failure = new Promise<void>((resolve) => {
        start.once('error', () => resolve());
        start.once('exit', (code) => code !== 0 && resolve());
      });
      return Promise.race([page, failure.then(() => this.#createTarget(ORDINARY))]);
    });

  #createPage = (params: Protocol.Target.CreateTargetRequest): Promise<PageTarget> =>
    inTurn(this, () => this.#createTarget(params));

  async #createTarget(params: Protocol.Target.CreateTargetRequest): Promise<PageTarget> {
    await this.#firstPage;
    const { targetId } = await this.connection.browser.send('Target.createTarget', params);
    const info = { targetId, url: params.url } as TargetInfo;
    if (params.hidden) this.#pages.set(targetId, await this.#attach(targetId));
    const session = this.#pages.get(targetId);
    if (session) return { info, session };
    return this.#expectPage(targetId);
  }

  /** For a page without a window, of which the browser does not tell as it does of the others. */
  async #attach(targetId: string): Promise<DevToolsSession> {
    const { browser } = this.connection;
    const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true });
    return this.connection.session(sessionId);
  }

  /** The page that has opened this one stands still until it runs. It does, and reaches nothing. */
  async #refuse({ targetId }: TargetInfo, session: DevToolsSession): Promise<void> {
    session.tell('Network.emulateNetworkConditions', OFFLINE);
    await session.send('Runtime.runIfWaitingForDebugger').catch(() => {});
    this.connection.browser.tell('Target.closeTarget', { targetId });
  }

  #attachToPages(): void {
    const { browser } = this.connection;
    browser.on('Target.attachedToTarget', ({ sessionId, targetInfo, waitingForDebugger }) => {
      const session = this.connection.session(sessionId);
      if (targetInfo.type !== 'page') {
        if (waitingForDebugger) session.tell('Runtime.runIfWaitingForDebugger');
        return;
      }
      // A page that a page opened is refused: whoever listens for it has been told its address.
      if (targetInfo.openerId) {
        void this.#refuse(targetInfo, session);
        return;
      }
      this.#pages.set(targetInfo.targetId, session);
      if (waitingForDebugger) session.tell('Runtime.runIfWaitingForDebugger');
      const key = this.#expected.has(targetInfo.targetId) ? targetInfo.targetId : APPLICATION;
      this.#expected.get(key)?.({ info: targetInfo, session });
      this.#expected.delete(key);
    });
    browser.on('Target.detachedFromTarget', ({ sessionId }) => {
      const session = this.connection.session(sessionId);
      session.emit('ended', undefined as never);
      this.connection.forget(session);
    });
    browser.tell('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
    });
  }
}

const closePage = (page: DevToolsSession) =>
  new Promise<void>((resolve) => {
    page.on('ended', () => resolve());
    page.send('Page.close').catch(() => resolve());
  });

/** What every start of the program has to say again. */
const commonArguments = ({ profile }: BrowserOptions, address: string): string[] => [
  `--user-data-dir=${profile}`,
  `--app=${address}`,
  // No bar in the window that comments on these arguments.
  '--test-type',
  // The browser's own sandbox does not start for root.
  ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
];

function browserArguments(options: BrowserOptions, firstAddress: string): string[] {
  return [
    '--remote-debugging-pipe',
    ...commonArguments(options, firstAddress),
    '--window-size=1360,900',
    '--lang=zh-CN',
    '--no-first-run',
    '--no-default-browser-check',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-sync',
    '--disable-quic',
    // Older browsers have to be told that a frame may be kept from taking the focus.
    '--enable-blink-features=BlockingFocusWithoutUserActivation',
    // Pages of a site may not ask this machine's own addresses, where the service stands.
    // Nor does anybody here want a study of how the browser is used, which takes time from its pages.
    '--disable-features=Translate,MediaRouter,LocalNetworkAccessChecks,SegmentationPlatform',
    '--password-store=basic',
    ...(options.headless ? ['--headless=new', '--disable-gpu'] : []),
    ...options.args,
  ];
}

/** A name that no page can guess. */
export const secretName = (): string => `_${randomBytes(16).toString('hex')}`;
