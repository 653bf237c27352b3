import { EventEmitter } from 'node:events';
import { pathToFileURL } from 'node:url';
import type { Protocol } from 'devtools-protocol/types/protocol';
import type { BrowserWindowConstructorOptions, Rectangle } from 'electron';
import type { Window } from '../port';
import type { Browser, PageTarget } from './browser';
import { ChromiumPage, type PageOptions } from './page';

export interface WindowSurroundings extends PageOptions {
  readonly browser: Browser;
}

type Bounds = Protocol.Browser.Bounds;

/** The part of the screen that windows may take: only a page can tell. */
export const WORK_AREA =
  '({ x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight })';

let lastId = 0;

/** A window of the browser, with Electron's names for what it does and tells. */
export class ChromiumWindow extends EventEmitter implements Window {
  readonly id = ++lastId;
  readonly webContents: ChromiumPage;
  readonly #target: Promise<PageTarget>;
  #state: Bounds['windowState'] = 'normal';
  /** As they were last set: Electron answers at once, and the browser only after a while. */
  #bounds: Rectangle;
  readonly #wantsFrame: boolean;

  constructor(
    options: BrowserWindowConstructorOptions,
    private readonly surroundings: WindowSurroundings,
  ) {
    super();
    this.#target = surroundings.browser.openPage({ hidden: options.show === false });
    this.webContents = new ChromiumPage(this.#target, surroundings);
    this.webContents.on('destroyed', () => this.emit('closed'));
    for (const event of ['focus', 'responsive', 'unresponsive']) {
      this.webContents.on(event, () => this.emit(event));
    }
    const { width = 0, height = 0 } = options;
    this.#bounds = { x: 0, y: 0, width, height };
    this.#wantsFrame = options.frame !== false;
    if (!this.#wantsFrame) {
      this.webContents.on('did-finish-load', () => void this.#settle().catch(() => {}));
    }
    if (width && height && options.show !== false) void this.#resize({ width, height });
  }

  isDestroyed = () => this.webContents.isDestroyed();
  isFullScreen = () => this.#state === 'fullscreen';
  isMinimized = () => this.#state === 'minimized';

  loadURL = (address: string) => this.webContents.load(address);
  loadFile = (path: string, { search = '', hash = '' } = {}) =>
    this.webContents.load(pathToFileURL(path).href + search + (hash && `#${hash}`));

  show = () => this.focus();
  restore = () => this.#setState('normal');
  minimize = () => this.#setState('minimized');
  setFullScreen = (full: boolean) => this.#setState(full ? 'fullscreen' : 'normal');

  focus(): void {
    this.webContents.command('Page.bringToFront');
  }

  close(): void {
    this.webContents.command('Page.close');
  }

  destroy = () => this.close();

  getBounds = (): Rectangle => this.#bounds;

  setBounds(bounds: Partial<Rectangle>): void {
    this.#bounds = { ...this.#bounds, ...bounds };
    const { x, y, width, height } = this.#bounds;
    void this.#resize({ left: x, top: y, width, height });
  }

  /** Only its page tells how much of the window is the browser's own, and how large the screen is. */
  async #settle(): Promise<void> {
    const area = (await this.webContents.executeJavaScript(WORK_AREA)) as Rectangle;
    // It may have been moved meanwhile.
    const { x, y, width, height } = this.#bounds;
    this.setBounds({
      x: Math.min(x, area.x + area.width - width),
      y: Math.min(y, area.y + area.height - height),
    });
  }

  async #resize(bounds: Bounds & { readonly height: number }): Promise<void> {
    const frameHeight = this.#wantsFrame ? 0 : await this.#measureFrame();
    await this.#setBounds({ ...bounds, height: bounds.height + frameHeight });
  }

  /** The tabs and the address bar, which stand above a page that wants no frame. */
  #measureFrame = (): Promise<number> =>
    this.webContents.executeJavaScript('outerHeight - innerHeight').then(Number, () => 0);

  /** The system draws the title bar here, and keeps the window among the others. */
  setTitleBarOverlay(): void {}
  setMaximumSize(): void {}
  setAlwaysOnTop(): void {}
  setVisibleOnAllWorkspaces(): void {}

  #setState(windowState: NonNullable<Bounds['windowState']>): void {
    this.#state = windowState;
    void this.#setBounds({ windowState });
  }

  async #setBounds(bounds: Bounds): Promise<void> {
    const { browser } = this.surroundings.browser.connection;
    try {
      const { info } = await this.#target;
      const { windowId } = await browser.send('Browser.getWindowForTarget', {
        targetId: info.targetId,
      });
      await browser.send('Browser.setWindowBounds', { windowId, bounds });
    } catch {
      // A window that has closed meanwhile, or one without a frame, keeps what it has.
    }
  }
}
