import { EventEmitter } from 'node:events';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Desktop } from '../port';
import type { Browser } from './browser';
import { registerScheme } from './scheme';

type App = Desktop['app'];

export interface ApplicationOptions {
  readonly root: string;
  readonly version: string;
  readonly userData: string;
  readonly isPackaged: boolean;
  /** Absent when another process is already the workbench on this folder. */
  readonly browser: Browser | undefined;
}

/** The life of the program, with Electron's names for its moments. */
export class Application extends EventEmitter implements App {
  readonly isPackaged: boolean;
  #quitting = false;

  constructor(private readonly options: ApplicationOptions) {
    super();
    this.isPackaged = options.isPackaged;
    void options.browser?.exited.then(() => this.quit());
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
      process.on(signal, () => this.quit());
    }
  }

  isReady = () => true;
  whenReady = () => Promise.resolve();
  getAppPath = () => this.options.root;
  getVersion = () => this.options.version;
  requestSingleInstanceLock = () => this.options.browser !== undefined;
  setAsDefaultProtocolClient = (scheme: string) => registerScheme(scheme, this.options.root);
  setName(): void {}

  getPath(name: Parameters<App['getPath']>[0]): string {
    const places: Partial<Record<typeof name, string>> = {
      home: homedir(),
      userData: this.options.userData,
      appData: join(this.options.userData, '..'),
      temp: tmpdir(),
      exe: process.execPath,
      logs: join(this.options.userData, 'logs'),
    };
    const place = places[name];
    if (!place) throw new Error(`Failed to get '${name}' path`);
    return place;
  }

  quit(): void {
    if (this.#quitting) return;
    this.#quitting = true;
    this.emit('before-quit', {});
    void (async () => {
      await this.options.browser?.close();
      this.emit('quit', {}, 0);
      process.exit(0);
    })();
  }
}
