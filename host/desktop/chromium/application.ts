import { EventEmitter } from 'node:events';
import { homedir, tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { Desktop } from '../port';
import type { Browser } from './browser';
import { question } from './question';
import { registerScheme } from './scheme';

type App = Desktop['app'];
type PathName = Parameters<App['getPath']>[0];

export interface ApplicationOptions {
  readonly root: string;
  readonly version: string;
  readonly userData: string;
  readonly isPackaged: boolean;
  /** Starts the workbench with a link, or hands the link to the one that runs. */
  readonly command: readonly string[];
  /** Absent when another process is already the workbench on this folder. */
  readonly browser: Browser | undefined;
}

/** The life of the program, with Electron's names for its moments. */
export class Application extends EventEmitter implements App {
  readonly isPackaged: boolean;
  readonly #places: Map<string, string>;
  #quitting = false;

  constructor(private readonly options: ApplicationOptions) {
    super();
    this.isPackaged = options.isPackaged;
    const { userData } = options;
    this.#places = new Map(
      Object.entries({
        home: homedir(),
        userData,
        appData: dirname(userData),
        temp: tmpdir(),
        exe: process.execPath,
        logs: join(userData, 'logs'),
      }),
    );
    void options.browser?.exited.then(() => this.quit());
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
      process.on(signal, () => this.quit());
    }
    // A fault in one task closes no window: the author's other work goes on, as it does in Electron.
    for (const fault of ['uncaughtException', 'unhandledRejection'] as const) {
      process.on(fault, (reason: unknown) => console.error(reason));
    }
  }

  isReady = () => true;
  whenReady = () => Promise.resolve();
  getAppPath = () => this.options.root;
  getVersion = () => this.options.version;
  requestSingleInstanceLock = () => this.options.browser !== undefined;
  setAsDefaultProtocolClient(scheme: string): boolean {
    // Without the entry, links still arrive from windows of our own.
    registerScheme(scheme, this.options.command).catch(console.warn);
    return true;
  }

  getPath(name: PathName): string {
    const place = this.#places.get(name);
    if (!place) throw new Error(`Failed to get '${name}' path`);
    return place;
  }

  setPath(name: string, path: string): void {
    this.#places.set(name, path);
  }

  quit(): void {
    if (this.#quitting) return;
    this.#quitting = true;
    this.emit('before-quit', {});
    void (async () => {
      await this.options.browser?.close();
      const event = question({});
      this.emit('will-quit', event);
      if (!event.defaultPrevented) this.exit();
    })();
  }

  exit(): void {
    this.emit('quit', {}, 0);
    process.exit();
  }
}
