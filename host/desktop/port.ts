import type * as Electron from 'electron';

/** Electron's events under their names; a listener states what it takes of their arguments. */
interface Emits {
  // biome-ignore lint/suspicious/noExplicitAny: Electron's own overloads answer its whole classes.
  on(event: string, listener: (...args: any[]) => void): unknown;
}

/** A page, as far as the host works with it. */
export type Page = Emits &
  Pick<
    Electron.WebContents,
    | 'copy'
    | 'cut'
    | 'executeJavaScript'
    | 'getTitle'
    | 'getURL'
    | 'getZoomLevel'
    | 'id'
    | 'isDestroyed'
    | 'isLoadingMainFrame'
    | 'paste'
    | 'redo'
    | 'selectAll'
    | 'send'
    | 'setWindowOpenHandler'
    | 'setZoomLevel'
    | 'toggleDevTools'
    | 'undo'
  > & { readonly mainFrame: Frame; readonly session: PageStorage };

export type Frame = Pick<Electron.WebFrameMain, 'url'>;

/** Where pages of one kind keep their storage and their permissions. */
export type PageStorage = Pick<
  Electron.Session,
  'flushStorageData' | 'setPermissionCheckHandler' | 'setPermissionRequestHandler'
>;

export type Window = Emits &
  Pick<
    Electron.BrowserWindow,
    | 'close'
    | 'destroy'
    | 'focus'
    | 'getBounds'
    | 'id'
    | 'isDestroyed'
    | 'isFullScreen'
    | 'isMinimized'
    | 'loadFile'
    | 'loadURL'
    | 'minimize'
    | 'restore'
    | 'setAlwaysOnTop'
    | 'setBounds'
    | 'setFullScreen'
    | 'setMaximumSize'
    | 'setTitleBarOverlay'
    | 'setVisibleOnAllWorkspaces'
    | 'show'
  > &
  /** A browser's window cannot leave the screen, and nobody is asked before it closes. */
  Partial<Pick<Electron.BrowserWindow, 'hide' | 'isVisible'>> & { readonly webContents: Page };

/** One call from a page: which page, and which of its frames. */
export interface PageCall {
  readonly sender: Page;
  readonly senderFrame: Frame | null;
}

type Application = Emits &
  Pick<
    Electron.App,
    | 'exit'
    | 'getAppPath'
    | 'getPath'
    | 'getVersion'
    | 'isPackaged'
    | 'isReady'
    | 'quit'
    | 'requestSingleInstanceLock'
    | 'setAsDefaultProtocolClient'
    | 'setPath'
    | 'whenReady'
  > &
  Partial<Pick<Electron.App, 'dock' | 'setActivationPolicy'>>;

/**
 * What the host needs of the desktop shell, under Electron's own names and types. Host modules
 * import `desktop` from here and never `electron` itself.
 */
export interface Desktop {
  readonly app: Application;
  readonly BrowserWindow: {
    new (options?: Electron.BrowserWindowConstructorOptions): Window;
    getAllWindows(): Window[];
    getFocusedWindow(): Window | null;
    fromWebContents(page: Page): Window | null;
  };
  readonly ipcMain: {
    // biome-ignore lint/suspicious/noExplicitAny: what a page sends is typed by the channel table.
    handle(channel: string, listener: (call: PageCall, ...args: any[]) => unknown): void;
    on(channel: string, listener: (call: PageCall & { returnValue: unknown }) => void): unknown;
  };
  readonly shell: Pick<Electron.Shell, 'openExternal' | 'openPath' | 'showItemInFolder'>;
  readonly clipboard: { writeText(text: string): void | Promise<void> };
  readonly dialog: {
    showOpenDialog(options: Electron.OpenDialogOptions): Promise<Electron.OpenDialogReturnValue>;
    /** Answers which button was pressed. A browser asks by itself before a site goes. */
    showMessageBoxSync?(window: Window, options: Electron.MessageBoxSyncOptions): number;
  };
  readonly net: {
    fetch(
      request: string | Request,
      options?: RequestInit & { readonly bypassCustomProtocolHandlers?: boolean },
    ): Promise<Response>;
  };
  /** The handler answers every request of the pages' own storage with this scheme. */
  readonly protocol: {
    handle(scheme: string, handler: (request: Request) => Promise<Response>): void;
  };
  readonly powerMonitor?: Pick<Electron.PowerMonitor, 'getSystemIdleTime'>;
  readonly powerSaveBlocker?: Pick<Electron.PowerSaveBlocker, 'start' | 'stop'>;
  readonly nativeTheme: Pick<Electron.NativeTheme, 'shouldUseDarkColors' | 'themeSource'>;
  readonly screen: {
    getAllDisplays(): Pick<Electron.Display, 'workArea'>[];
    getCursorScreenPoint(): Electron.Point;
    getDisplayNearestPoint(point: Electron.Point): Pick<Electron.Display, 'workArea'>;
  };
  readonly nativeImage: {
    createFromPath(path: string): Electron.NativeImage;
  };
  readonly Menu: {
    buildFromTemplate(template: Electron.MenuItemConstructorOptions[]): Electron.Menu;
    setApplicationMenu(menu: Electron.Menu | null): void;
  };
  /** The system's own updater, only where there is one. */
  readonly autoUpdater?: { once(event: 'update-downloaded', listener: () => void): unknown };
  readonly safeStorage: Pick<
    Electron.SafeStorage,
    'decryptString' | 'encryptString' | 'isEncryptionAvailable'
  >;
  readonly session: { fromPartition(partition: string): PageStorage };
}

/** The shell that this process runs in, set before any other host module loads. */
export let desktop: Desktop;

export function installDesktop(shell: Desktop): void {
  desktop = shell;
}
