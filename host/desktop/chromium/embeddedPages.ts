import { EventEmitter } from 'node:events';
import type Protocol from 'devtools-protocol';
import { parseAddress } from '../../../shared/addresses';
import type { DevToolsSession } from './devtools';
import { type Header, headersForFrame, leadsToProgram } from './frameAnswer';
import { question } from './question';
import { ABORTED } from './webviewTag';

type Paused = Protocol.Fetch.RequestPausedEvent;
type OpenHandler = (details: { readonly url: string }) => unknown;
type Tell = (id: number, event: string, detail?: object) => void;

/** Not by a link or a form of it. */
const BY_ITSELF: ReadonlySet<Protocol.Page.ClientNavigationReason> = new Set([
  'scriptInitiated',
  'metaTagRefresh',
  'httpHeaderRefresh',
]);

/**
 * A site's worker would answer in its place, and what it answers would not pass here. Nothing that the
 * page loads is kept for anybody to ask for.
 */
export function passByWorkers(session: DevToolsSession): void {
  session.tell('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0 });
  session.tell('Network.setBypassServiceWorker', { bypass: true });
}

/** A web page in a frame of our own page, with Electron's names for what the host's rules use. */
class EmbeddedPage extends EventEmitter {
  /** The browser moves a frame from one process to another: whoever told of it last has it. */
  session: DevToolsSession;
  failure = 'FAILED';
  /** Of the last answer, where it came over HTTP. */
  status = -1;
  hasFailed = false;
  isLoading = false;
  /** Whether it led elsewhere by itself, before it was there. */
  hasLedOn = false;
  isMuted = false;
  #open: OpenHandler = () => {};
  #told = Promise.resolve();

  constructor(
    readonly frameId: string,
    session: DevToolsSession,
    private readonly send: (event: string, detail?: object) => void,
  ) {
    super();
    this.session = session;
  }

  /** In the order in which it happened, also where the page has yet to answer a part of it. */
  tell(event: string, detail?: object | Promise<object>): void {
    this.#told = this.#told.then(async () => this.send(event, await detail));
  }

  setWindowOpenHandler(handler: OpenHandler): void {
    this.#open = handler;
  }

  async loadURL(url: string): Promise<void> {
    this.tell('load', { url });
  }

  openWindow = (url: string) => void this.#open({ url });

  mayNavigate(url: string): boolean {
    const event = question({ url });
    this.emit('will-navigate', event);
    return !event.defaultPrevented;
  }

  /** Whether the author has just pressed a key or a button in it. */
  isInUse = (): Promise<unknown> => this.run('navigator.userActivation.isActive').catch(() => true);

  /** Its players go on without a sound. What the site has muted itself stays so. */
  hush = (): Promise<unknown> =>
    this.run(`for (const player of document.querySelectorAll('audio, video')) {
      const hushed = (globalThis.hushed ??= new WeakSet());
      if (${this.isMuted} ? player.muted : !hushed.has(player)) continue;
      player.muted = ${this.isMuted};
      hushed[player.muted ? 'add' : 'delete'](player);
    }`).catch(() => {});

  /** Runs where the page's own scripts cannot reach, and finds there what it has left the last time. */
  async run(expression: string): Promise<unknown> {
    const { session, frameId } = this;
    const { executionContextId } = await session.send('Page.createIsolatedWorld', {
      frameId,
      worldName: 'inkloom',
    });
    const { result } = await session.send('Runtime.evaluate', {
      expression,
      contextId: executionContextId,
      returnByValue: true,
    });
    return result.value;
  }
}

/** The answer was unpacked on its way here. */
const isOfPacking = ({ name }: Header) =>
  /^(?:content-encoding|content-length|transfer-encoding)$/i.test(name);

async function show(session: DevToolsSession, paused: Paused, isTab: boolean): Promise<void> {
  const { requestId, request, responseStatusCode = 0, responseHeaders = [] } = paused;
  const isRedirect = responseStatusCode >= 300 && responseStatusCode < 400;
  if (isRedirect && leadsToProgram(responseHeaders, request.url)) {
    session.tell('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' });
    return;
  }
  const headers = isRedirect ? undefined : headersForFrame(responseHeaders, isTab);
  if (!headers) {
    session.tell('Fetch.continueRequest', { requestId });
    return;
  }
  const { body, base64Encoded } = await session.send('Fetch.getResponseBody', { requestId });
  session.tell('Fetch.fulfillRequest', {
    requestId,
    responseCode: responseStatusCode,
    responseHeaders: headers.filter((header) => !isOfPacking(header)),
    body: base64Encoded ? body : Buffer.from(body).toString('base64'),
  });
}

/** The web pages inside one page of ours: what they do is told to their tags there. */
export class EmbeddedPages {
  readonly #byFrame = new Map<string, EmbeddedPage>();
  readonly #byId = new Map<number, EmbeddedPage>();

  constructor(
    private readonly owner: EventEmitter & { readonly getURL: () => string },
    private readonly tell: Tell,
  ) {}

  of = (frameId: string): EmbeddedPage | undefined => this.#byFrame.get(frameId);

  attach(id: number, src: string, frameId: string, session: DevToolsSession): void {
    const event = question({});
    this.owner.emit('will-attach-webview', event, {}, { src });
    if (event.defaultPrevented) return;
    const page = new EmbeddedPage(frameId, session, (name, detail) => this.tell(id, name, detail));
    this.#byFrame.set(frameId, page);
    this.#byId.set(id, page);
    this.owner.emit('did-attach-webview', {}, page);
    page.tell('did-attach');
  }

  detach(id: number): void {
    this.#byFrame.delete(this.#byId.get(id)?.frameId ?? '');
    this.#byId.delete(id);
  }

  setMuted(id: number, isMuted: boolean): void {
    const page = this.#byId.get(id);
    if (!page) return;
    page.isMuted = isMuted;
    void page.hush();
  }

  async reload(id: number, ignoresCache: boolean): Promise<void> {
    const page = this.#byId.get(id);
    if (!page) return;
    await page.session.send('Network.setCacheDisabled', { cacheDisabled: ignoresCache });
    await page.run('location.reload()');
  }

  /** Hears of the frames that this session tells of. */
  follow(session: DevToolsSession): void {
    const when = (frameId: string, act: (page: EmbeddedPage) => void) => {
      const page = this.of(frameId);
      if (!page) return;
      page.session = session;
      act(page);
    };
    session.on('Page.frameStartedLoading', ({ frameId }) =>
      when(frameId, (page) => page.tell('did-start-loading')),
    );
    session.on('Page.frameNavigated', ({ frame }) =>
      when(frame.id, (page) => this.#navigated(page, frame)),
    );
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) =>
      when(frameId, (page) => {
        // What a page does to its address by itself is no step that the author could take back.
        const detail = page.isInUse().then((isInUse) => ({
          url,
          isMainFrame: true,
          replaces: !isInUse,
        }));
        page.tell('did-navigate-in-page', detail);
      }),
    );
    session.on('Page.frameRequestedNavigation', ({ frameId, reason }) =>
      when(frameId, (page) => {
        page.hasLedOn = page.isLoading && BY_ITSELF.has(reason);
      }),
    );
    session.on('Page.frameStoppedLoading', ({ frameId }) =>
      when(frameId, (page) => void this.#stopped(page)),
    );
    // The author has let it stay, with what is unsaved there.
    session.on('Page.javascriptDialogClosed', ({ frameId, result }) =>
      when(frameId, (page) => {
        if (!result) page.tell('did-fail-load', { errorCode: ABORTED, isMainFrame: true });
      }),
    );
  }

  /** A frame that has just got a process of its own may have come far before anybody listened. */
  async adopt(frameId: string, session: DevToolsSession): Promise<void> {
    session.on('Fetch.requestPaused', (paused) => this.decide(session, paused));
    session.tell('Fetch.enable', { patterns: [{ urlPattern: '*', resourceType: 'Document' }] });
    passByWorkers(session);
    const page = this.of(frameId);
    if (!page) return;
    page.session = session;
    const { frameTree } = await session.send('Page.getFrameTree');
    this.#navigated(page, frameTree.frame);
    if ((await page.run('document.readyState')) === 'complete') await this.#stopped(page);
  }

  /** Settles what becomes of a document that is to be shown in a frame, at any depth. */
  decide(session: DevToolsSession, paused: Paused): void {
    const { requestId, request, frameId, responseStatusCode, responseErrorReason } = paused;
    const page = this.of(frameId);
    if (responseErrorReason) {
      if (page) page.failure = responseErrorReason.replace(/(?!^)(?=[A-Z])/g, '_').toUpperCase();
      session.tell('Fetch.continueRequest', { requestId });
    } else if (responseStatusCode !== undefined) {
      if (page) page.status = responseStatusCode;
      show(session, paused, page !== undefined).catch(() =>
        session.tell('Fetch.failRequest', { requestId, errorReason: 'Failed' }),
      );
    } else if (page ? this.#mayOpen(page, request.url) : this.#mayShow(request.url)) {
      session.tell('Fetch.continueRequest', { requestId, interceptResponse: true });
    } else session.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
  }

  #mayOpen = (page: EmbeddedPage, url: string) => !this.#isOurs(url) && page.mayNavigate(url);

  #mayShow(url: string): boolean {
    const event = question({ url, isMainFrame: false, isSameDocument: false });
    this.owner.emit('will-frame-navigate', event);
    return !event.defaultPrevented;
  }

  /** A page from where ours come from could reach through its frame. */
  #isOurs = (url: string) =>
    parseAddress(url)?.origin === parseAddress(this.owner.getURL())?.origin;

  #navigated(page: EmbeddedPage, frame: Protocol.Page.Frame): void {
    page.hasFailed = frame.unreachableUrl !== undefined;
    if (page.hasFailed) {
      page.tell('did-fail-load', {
        errorCode: -2,
        errorDescription: `ERR_${page.failure}`,
        validatedURL: frame.unreachableUrl,
        isMainFrame: true,
      });
    } else if (frame.url) {
      const url = frame.url + (frame.urlFragment ?? '');
      const replaces = page.hasLedOn;
      page.tell('did-navigate', { url, httpResponseCode: page.status, replaces });
    }
    page.isLoading = true;
    page.hasLedOn = false;
  }

  async #stopped(page: EmbeddedPage): Promise<void> {
    page.isLoading = false;
    if (page.isMuted) void page.hush();
    // In the place of a page that failed stands one of the browser's own.
    const title = !page.hasFailed && (await page.run('document.title').catch(() => ''));
    if (title) page.tell('page-title-updated', { title });
    page.tell('did-stop-loading');
  }
}
