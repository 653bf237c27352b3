import { EventEmitter } from 'node:events';
import type Protocol from 'devtools-protocol';
import type { Frame, Page, PageStorage } from '../port';
import { type PageTarget, secretName } from './browser';
import type { DevToolsSession } from './devtools';
import { EmbeddedPages, passByWorkers } from './embeddedPages';
import type { Answer, IpcMain } from './ipcMain';
import type { HostMessage, PageMessage, PageScriptSettings, SyncMessage } from './pageScript';
import type { PageSite } from './pageSite';
import { question } from './question';
import { decode, encode } from './wire';

const HEARTBEAT_MS = 10_000;
const LONG_ANSWER = 100_000;
/** The browser ends at once when a single message to it holds more than 100 MB. */
const MOST_AT_ONCE = 32 * 1024 * 1024;

type WindowOpenHandler = Parameters<Page['setWindowOpenHandler']>[0];
type Paused = Protocol.Fetch.RequestPausedEvent;

/** The names by which a page's script and the host know each other. */
export type PageSecrets = Pick<PageScriptSettings, 'binding' | 'event' | 'syncAddress'>;

export interface PageOptions {
  readonly ipcMain: IpcMain;
  readonly storage: PageStorage;
  readonly site: PageSite;
  /** Makes the script that runs before the page's own code. */
  readonly script?: (secrets: PageSecrets) => string;
}

let lastId = 0;

/** One page of a window of ours, with Electron's names for what it does and tells. */
export class ChromiumPage extends EventEmitter implements Page {
  readonly id = ++lastId;
  readonly mainFrame: Frame & { url: string } = { url: '' };
  readonly session: PageStorage;
  readonly ready: Promise<DevToolsSession>;

  readonly #secrets: PageSecrets = {
    binding: secretName(),
    event: secretName(),
    syncAddress: `https://host.inkloom.invalid/${secretName()}`,
  };
  readonly #longAnswers = new Map<number, Buffer>();
  readonly #embedded = new EmbeddedPages(this, (id, name, detail) =>
    this.#tell({ kind: 'view', id, name, detail }),
  );
  #target: PageTarget | undefined;
  #title = '';
  #loading = false;
  #committed = false;
  #destroyed = false;
  #zoomLevel = 0;
  #ownAddress: string | undefined;
  #context: Protocol.Runtime.ExecutionContextDescription | undefined;
  #openHandler: WindowOpenHandler = () => ({ action: 'deny' });
  /** What other sites show inside a web page. */
  readonly #framesInSites = new Set<string>();

  constructor(
    target: Promise<PageTarget>,
    private readonly options: PageOptions,
  ) {
    super();
    this.session = options.storage;
    this.ready = target.then((page) => this.#setUp(page));
    this.ready.catch(() => {});
  }

  getURL = () => this.mainFrame.url;
  getTitle = () => this.#title;
  getZoomLevel = () => this.#zoomLevel;
  isDestroyed = () => this.#destroyed;
  isLoadingMainFrame = () => this.#loading;

  undo = () => this.#edit('undo');
  redo = () => this.#edit('redo');
  cut = () => this.#edit('cut');
  copy = () => this.#edit('copy');
  paste = () => this.#edit('paste');
  selectAll = () => this.#edit('selectAll');

  /** The browser's own tools need a window of another kind; a debugging port shows the page too. */
  toggleDevTools(): void {
    console.info('要查看页面的开发者工具，请用 --remote-debugging-port 启动。');
  }

  setWindowOpenHandler(handler: WindowOpenHandler): void {
    this.#openHandler = handler;
  }

  setZoomLevel(level: number): void {
    this.#zoomLevel = level;
    const expression = `document.documentElement.style.zoom = ${1.2 ** level}`;
    this.command('Runtime.evaluate', { expression });
  }

  send(channel: string, payload?: unknown): void {
    this.#tell({ kind: 'push', channel, payload: encode(payload) });
  }

  /** Sends the browser a command for this page, whatever becomes of it. */
  command: DevToolsSession['tell'] = (...command) => {
    this.ready.then((session) => session.tell(...command)).catch(() => {});
  };

  /** Runs an expression in the page and answers its value. */
  async executeJavaScript(expression: string, userGesture = false): Promise<unknown> {
    const session = await this.ready;
    const { result } = await session.send('Runtime.evaluate', {
      expression,
      userGesture,
      awaitPromise: true,
      returnByValue: true,
    });
    return result.value;
  }

  async load(address: string): Promise<void> {
    const session = await this.ready;
    this.#ownAddress = withoutFragment(address);
    const ended = new Promise<Error | undefined>((resolve) => this.once('load-ended', resolve));
    const { errorText } = await session.send('Page.navigate', { url: address });
    if (errorText) {
      this.emit('did-fail-load', {}, -2, errorText, address, true, 0, 0);
      throw new Error(`${errorText} loading '${address}'`);
    }
    const failure = await ended;
    if (failure) throw failure;
  }

  async #setUp(target: PageTarget): Promise<DevToolsSession> {
    this.#target = target;
    const { session } = target;
    session.on('ended', () => this.#end());
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.parentId) return;
      this.mainFrame.url = frame.url + (frame.urlFragment ?? '');
      this.#committed = true;
    });
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId === target.info.targetId) this.mainFrame.url = url;
    });
    session.on('Page.frameStoppedLoading', ({ frameId }) =>
      this.emit('did-frame-finish-load', {}, frameId === target.info.targetId, 0, 0),
    );
    session.on('Page.loadEventFired', () => void this.#finishLoad());
    this.#hearOfNewWindows(session);
    session.on('Page.javascriptDialogOpening', ({ frameId, type }) => {
      // The page around it may take the frame away meanwhile. Then the browser dies of any answer.
      if (!this.#framesInSites.has(frameId)) return;
      session.tell('Page.handleJavaScriptDialog', { accept: type === 'beforeunload' });
    });
    session.on('Inspector.targetCrashed', () => {
      this.emit('load-ended', new Error('The page has crashed.'));
      this.emit('render-process-gone', {}, { reason: 'crashed', exitCode: 1 });
    });
    session.on('Runtime.executionContextCreated', ({ context }) => {
      const { frameId, isDefault } = context.auxData ?? {};
      if (isDefault && frameId === target.info.targetId) this.#context = context;
    });
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      // Frames inside the page have no way to the host.
      if (name !== this.#secrets.binding || executionContextId !== this.#context?.id) return;
      this.#receive(JSON.parse(payload) as PageMessage, executionContextId);
    });
    session.on('Fetch.requestPaused', (paused) => this.#decide(session, paused));

    passByWorkers(session);
    const script = this.options.script?.(this.#secrets);
    await Promise.all([
      session.send('Inspector.enable'),
      session.send('Runtime.enable'),
      session.send('Fetch.enable', {
        patterns: [
          { urlPattern: this.#secrets.syncAddress },
          { urlPattern: '*', resourceType: 'Document' },
          this.options.site.pattern,
        ],
      }),
      ...(script
        ? [
            session.send('Runtime.addBinding', { name: this.#secrets.binding }),
            session.send('Page.addScriptToEvaluateOnNewDocument', { source: script }),
          ]
        : []),
    ]);
    this.#watchHeartbeat(session);
    return session;
  }

  /** Frames that the browser keeps apart, as it does with previews, tell it for themselves. */
  #hearOfNewWindows(session: DevToolsSession, embeddedIn = ''): void {
    session.on('Page.windowOpen', ({ url }) => {
      const page = this.#embedded.of(embeddedIn);
      if (page) page.openWindow(url);
      else this.#openHandler({ url } as Parameters<WindowOpenHandler>[0]);
    });
    session.on('Target.attachedToTarget', ({ sessionId, targetInfo: { targetId } }) => {
      const frame = session.frame(sessionId);
      if (embeddedIn) this.#framesInSites.add(targetId);
      this.#hearOfNewWindows(frame, embeddedIn || targetId);
      this.#embedded.adopt(targetId, frame).catch(() => {});
    });
    this.#embedded.follow(session);
    session.tell('Page.enable');
    session.tell('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: false,
      flatten: true,
      filter: [{ type: 'iframe' }],
    });
  }

  #decide(session: DevToolsSession, paused: Paused): void {
    const { requestId, request, resourceType, frameId, redirectedRequestId } = paused;
    const isMainFrame = frameId === this.#target?.info.targetId;
    if (request.url === this.#secrets.syncAddress) {
      const message = JSON.parse(request.postData ?? '{}') as SyncMessage;
      // The page may ask before the browser has told of its navigation.
      if (isMainFrame && message.kind === 'send') this.mainFrame.url = message.address;
      const body = this.#answerWaitingPage(message, isMainFrame ? this.mainFrame : { url: '' });
      session.tell('Fetch.fulfillRequest', {
        requestId,
        responseCode: 200,
        responseHeaders: [{ name: 'Access-Control-Allow-Origin', value: '*' }],
        body: Buffer.from(body).toString('base64'),
      });
      return;
    }
    const isDocument = resourceType === 'Document';
    if (isDocument && !isMainFrame) {
      this.#embedded.decide(session, paused);
      return;
    }
    if (isDocument && !this.#mayNavigate(request.url, redirectedRequestId !== undefined)) {
      session.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
      return;
    }
    if (!this.options.site.answer(session, paused)) {
      session.tell('Fetch.continueRequest', { requestId });
    }
  }

  #mayNavigate(url: string, isRedirect: boolean): boolean {
    const isOwn = withoutFragment(url) === this.#ownAddress;
    this.#ownAddress = undefined;
    if (isRedirect || !isOwn) {
      const event = question({ url, isMainFrame: true, isSameDocument: false });
      this.emit(isRedirect ? 'will-redirect' : 'will-navigate', event, url);
      if (event.defaultPrevented) return false;
    }
    this.#loading = true;
    this.emit('did-start-loading', {});
    this.emit('did-start-navigation', { url, isMainFrame: true, isSameDocument: false }, url);
    return true;
  }

  /** The next piece of a long answer. */
  #nextPiece(id: number): Buffer {
    const rest = this.#longAnswers.get(id) ?? Buffer.alloc(0);
    if (rest.length > MOST_AT_ONCE) this.#longAnswers.set(id, rest.subarray(MOST_AT_ONCE));
    else this.#longAnswers.delete(id);
    return rest.subarray(0, MOST_AT_ONCE);
  }

  #answerWaitingPage(message: SyncMessage, senderFrame: Frame): string | Buffer {
    if (message.kind === 'fetch') return this.#nextPiece(message.id);
    if (message.kind === 'send') {
      return encode(this.options.ipcMain.answerNow(message.channel, this, senderFrame));
    }
    const event = question({});
    this.emit('before-input-event', event, message.input);
    return event.defaultPrevented ? 'prevented' : '';
  }

  #receive(message: PageMessage, contextId: number): void {
    switch (message.kind) {
      case 'focus':
        this.emit('focus', {});
        break;
      case 'drop':
        void this.#namePaths(message.id, message.count).catch(() => {});
        break;
      case 'attach-view':
        void this.#attachView(message.id, message.src).catch(() => {});
        break;
      case 'detach-view':
        this.#embedded.detach(message.id);
        break;
      case 'reload-view':
        this.#embedded.reload(message.id, message.ignoresCache).catch(() => {});
        break;
      case 'mute-view':
        this.#embedded.setMuted(message.id, message.isMuted);
        break;
      case 'invoke':
        void this.options.ipcMain
          .answer(message.channel, this, this.mainFrame, decode(message.args) as unknown[])
          .then((answer) => this.#answer(message.id, answer, contextId));
    }
  }

  /** A message is a script, which takes long to read when it is long: such an answer is fetched. */
  #answer(id: number, answer: Answer, contextId: number): void {
    if ('value' in answer && answer.value.length > LONG_ANSWER) {
      const bytes = Buffer.from(answer.value);
      this.#longAnswers.set(id, bytes);
      this.#tell({ kind: 'answer', id, size: bytes.length }, contextId);
    } else this.#tell({ kind: 'answer', id, ...answer }, contextId);
  }

  /**
   * Has the page put an object of its own into a message, and asks the browser about it by name. What
   * has such a name stays in memory until the browser hears that it is no longer needed.
   */
  async #askAboutObject<T>(
    ask: HostMessage & { kind: 'file' | 'frame' },
    look: (session: DevToolsSession, objectId: string) => Promise<T>,
  ): Promise<T> {
    const session = await this.ready;
    const { result } = await session.send('Runtime.evaluate', {
      expression: `(() => { const detail = ${JSON.stringify(ask)}; ${this.#dispatch('detail')}; return detail.${ask.kind} })()`,
    });
    const { objectId = '' } = result;
    try {
      return await look(session, objectId);
    } finally {
      session.send('Runtime.releaseObject', { objectId }).catch(() => {});
    }
  }

  async #attachView(id: number, src: string): Promise<void> {
    await this.#askAboutObject({ kind: 'frame', id }, async (session, objectId) => {
      const { node } = await session.send('DOM.describeNode', { objectId });
      if (node.frameId) this.#embedded.attach(id, src, node.frameId, session);
    });
  }

  async #namePaths(id: number, count: number): Promise<void> {
    const paths: string[] = [];
    for (let index = 0; index < count; index++) {
      const path = await this.#askAboutObject({ kind: 'file', id, index }, (session, objectId) =>
        session.send('DOM.getFileInfo', { objectId }).then(
          (file) => file.path,
          () => '',
        ),
      );
      paths.push(path);
    }
    this.#tell({ kind: 'paths', id, paths });
  }

  #dispatch = (detail: string) =>
    `window.dispatchEvent(new CustomEvent('${this.#secrets.event}', { detail: ${detail} }))`;

  /** A message to a document that has gone meanwhile goes nowhere. */
  #tell(message: HostMessage, contextId?: number): void {
    if (this.#destroyed) return;
    this.command('Runtime.evaluate', {
      expression: this.#dispatch(JSON.stringify(message)),
      contextId,
    });
  }

  async #finishLoad(): Promise<void> {
    // The page that the window was born with ends its load too; nobody asked for that one.
    if (!this.#committed) return;
    this.#committed = false;
    this.#loading = false;
    this.#title = String((await this.executeJavaScript('document.title').catch(() => '')) ?? '');
    if (this.#zoomLevel !== 0) this.setZoomLevel(this.#zoomLevel);
    this.emit('did-finish-load', {});
    this.emit('load-ended');
  }

  #edit(command: string): void {
    this.command('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] });
  }

  #watchHeartbeat(session: DevToolsSession): void {
    let state: 'answering' | 'asked' | 'silent' = 'answering';
    const timer = setInterval(() => {
      if (this.#destroyed) return clearInterval(timer);
      if (state === 'asked') {
        state = 'silent';
        this.emit('unresponsive');
      }
      if (state !== 'answering') return;
      state = 'asked';
      session
        .send('Runtime.evaluate', { expression: '0' })
        .then(() => {
          if (state === 'silent') this.emit('responsive');
          state = 'answering';
        })
        .catch(() => {});
    }, HEARTBEAT_MS);
    timer.unref();
  }

  #end(): void {
    if (this.#destroyed) return;
    this.#destroyed = true;
    this.emit('destroyed');
  }
}

const withoutFragment = (address: string) => address.replace(/#.*$/, '');
