import { EventEmitter } from 'node:events';
import { pathToFileURL } from 'node:url';
import type { Protocol } from 'devtools-protocol/types/protocol';
import type { BrowserWindowConstructorOptions } from 'electron';
import type { Window } from '../port';
import type { Browser, PageTarget } from './browser';
import { ChromiumPage, type PageOptions } from './page';

export interface WindowSurroundings extends PageOptions {
  readonly browser: Browser;
}

type Bounds = Protocol.Browser.Bounds;

let lastId = 0;

/** A window of the browser, with Electron's names for what it does and tells. */
export class ChromiumWindow extends EventEmitter implements Window {
  readonly id = ++lastId;
  readonly webContents: ChromiumPage;
  readonly #target: Promise<PageTarget>;
  #state: Bounds['windowState'] = 'normal';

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
    if (options.width && options.height && options.show !== false) {
      void this.#setBounds({ width: options.width, height: options.height });
    }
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

  /** The system draws the title bar here. */
  setTitleBarOverlay(): void {}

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
