import { installWebviewTag, type WebviewMessage } from './webviewTag';
import { decode, encode } from './wire';

/** What the host writes into the script before it attaches it to a page. */
export interface PageScriptSettings {
  /** The global function that reaches the host; it is taken away before the page's code runs. */
  readonly binding: string;
  /** The name of the event on which the host's messages arrive. */
  readonly event: string;
  /** An address that never leaves the browser: the host answers it while the page waits. */
  readonly syncAddress: string;
  readonly platform: string;
  readonly env: Readonly<Record<string, string | undefined>>;
}

/** Page to host. */
export type PageMessage =
  | {
      readonly kind: 'invoke';
      readonly id: number;
      readonly channel: string;
      readonly args: string;
    }
  | { readonly kind: 'focus' }
  | WebviewMessage
  | { readonly kind: 'drop'; readonly id: number; readonly count: number };

/** Page to host, answered in place; apart from `fetch` the page waits for it. */
export type SyncMessage =
  | { readonly kind: 'fetch'; readonly id: number }
  | { readonly kind: 'send'; readonly channel: string; readonly address: string }
  | { readonly kind: 'key'; readonly input: KeyInput };

type KeyInput = Pick<
  Electron.Input,
  'type' | 'key' | 'code' | 'isAutoRepeat' | 'control' | 'shift' | 'alt' | 'meta'
>;

/** Host to page. */
export type HostMessage =
  | {
      readonly kind: 'answer';
      readonly id: number;
      readonly value?: string;
      /** In its place where it is so long that the page has to fetch it: how many bytes there are. */
      readonly size?: number;
      readonly error?: string;
    }
  | { readonly kind: 'push'; readonly channel: string; readonly payload: string }
  | { readonly kind: 'paths'; readonly id: number; readonly paths: readonly string[] }
  | { readonly kind: 'file'; readonly id: number; readonly index: number; file?: File }
  | { readonly kind: 'frame'; readonly id: number; frame?: HTMLIFrameElement }
  | {
      readonly kind: 'view';
      readonly id: number;
      readonly name: string;
      readonly detail?: object;
    };

type Preload = (require: (name: string) => unknown, process: unknown) => void;
type Listener = (event: unknown, payload: unknown) => void;

/** Gives the bridge script the three objects of Electron that it uses. */
export function startPageScript(settings: PageScriptSettings, preload: Preload): void {
  const globals = window as unknown as Record<string, unknown>;
  const post = globals[settings.binding] as (message: string) => void;
  delete globals[settings.binding];
  if (window !== window.top) return;

  const tell = (message: PageMessage) => post(JSON.stringify(message));
  const askAndWait = (message: SyncMessage): string => {
    const call = new XMLHttpRequest();
    call.open('POST', settings.syncAddress, false);
    call.send(JSON.stringify(message));
    return call.responseText;
  };
  const ownFetch = window.fetch.bind(window);
  const fetchAnswer = async (id: number, size: number): Promise<string> => {
    const body = JSON.stringify({ kind: 'fetch', id } satisfies SyncMessage);
    const decoder = new TextDecoder();
    let text = '';
    for (let left = size; left > 0; ) {
      const reply = await ownFetch(settings.syncAddress, { method: 'POST', body });
      const piece = await reply.arrayBuffer();
      text += decoder.decode(piece, { stream: true });
      left -= piece.byteLength || left;
    }
    return text;
  };

  let lastId = 0;
  const answers = new Map<number, (message: HostMessage & { kind: 'answer' }) => void>();
  const listeners = new Map<string, Listener[]>();
  const drops = holdDrops(tell);
  const views = installWebviewTag(tell);

  window.addEventListener(settings.event, (event) => {
    const message = (event as CustomEvent<HostMessage>).detail;
    switch (message.kind) {
      case 'answer':
        answers.get(message.id)?.(message);
        answers.delete(message.id);
        break;
      case 'push':
        for (const listener of listeners.get(message.channel) ?? []) {
          listener({}, decode(message.payload));
        }
        break;
      case 'file':
        message.file = drops.file(message.id, message.index);
        break;
      case 'frame':
        message.frame = views.frameOf(message.id);
        break;
      case 'view':
        views.hear(message.id, message.name, message.detail);
        break;
      case 'paths':
        drops.release(message.id, message.paths);
    }
  });
  window.addEventListener('focus', () => tell({ kind: 'focus' }));
  window.addEventListener('keydown', (event) => heedKey(event, askAndWait), true);

  const ipcRenderer = {
    invoke: (channel: string, ...args: unknown[]) =>
      new Promise((resolve, reject) => {
        const id = ++lastId;
        answers.set(id, ({ value, size = 0, error }) => {
          if (error !== undefined) reject(new Error(error));
          else if (value !== undefined) resolve(decode(value));
          else fetchAnswer(id, size).then(decode).then(resolve, reject);
        });
        tell({ kind: 'invoke', id, channel, args: encode(args) });
      }),
    on: (channel: string, listener: Listener) =>
      listeners.set(channel, [...(listeners.get(channel) ?? []), listener]),
    removeListener: (channel: string, listener: Listener) =>
      listeners.set(
        channel,
        (listeners.get(channel) ?? []).filter((other) => other !== listener),
      ),
    sendSync: (channel: string) =>
      decode(askAndWait({ kind: 'send', channel, address: location.href })),
  };
  const contextBridge = {
    exposeInMainWorld: (name: string, value: object) =>
      Object.defineProperty(window, name, { value: Object.freeze(value), enumerable: true }),
  };
  const electron = { ipcRenderer, contextBridge, webUtils: { getPathForFile: drops.pathOf } };
  preload(() => electron, { platform: settings.platform, env: settings.env });
}

/** Only keys that could be a command of the shell wait for it; plain typing never does. */
function heedKey(event: KeyboardEvent, askAndWait: (message: SyncMessage) => string): void {
  if (!event.ctrlKey && !event.metaKey && !/^F\d+$/.test(event.key)) return;
  const input: KeyInput = {
    type: 'keyDown',
    key: event.key,
    code: event.code,
    isAutoRepeat: event.repeat,
    control: event.ctrlKey,
    shift: event.shiftKey,
    alt: event.altKey,
    meta: event.metaKey,
  };
  if (askAndWait({ kind: 'key', input }) !== 'prevented') return;
  event.preventDefault();
  event.stopImmediatePropagation();
}

interface HeldDrop {
  readonly event: DragEvent;
  readonly target: EventTarget | null;
  readonly files: readonly File[];
}

/**
 * A page may ask for the path of a dropped file at once, but only the host can tell it. So a drop
 * is held until the host has named the paths, and is then sent again.
 */
function holdDrops(tell: (message: PageMessage) => void) {
  const held = new Map<number, HeldDrop>();
  const paths = new Map<string, string>();
  const keyOf = (file: File) => `${file.name}\n${file.size}\n${file.lastModified}`;
  let lastId = 0;

  window.addEventListener(
    'drop',
    (event) => {
      const files = [...(event.dataTransfer?.files ?? [])];
      if (!event.isTrusted || files.length === 0) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      const id = ++lastId;
      // The event itself forgets its target once it has passed.
      held.set(id, { event, target: event.target, files });
      tell({ kind: 'drop', id, count: files.length });
    },
    true,
  );

  return {
    file: (id: number, index: number) => held.get(id)?.files[index],
    pathOf: (file: File) => paths.get(keyOf(file)) ?? '',
    release: (id: number, found: readonly string[]) => {
      const drop = held.get(id);
      if (!drop) return;
      const dataTransfer = new DataTransfer();
      drop.files.forEach((file, index) => {
        paths.set(keyOf(file), found[index] ?? '');
        dataTransfer.items.add(file);
      });
      const { clientX, clientY } = drop.event;
      const again = {
        bubbles: true,
        cancelable: true,
        composed: true,
        dataTransfer,
        clientX,
        clientY,
      };
      (drop.target ?? document).dispatchEvent(new DragEvent('drop', again));
      held.delete(id);
    },
  };
}
