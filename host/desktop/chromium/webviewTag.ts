/** What a page asks of the host for one of its tags. */
export type WebviewMessage =
  | { readonly kind: 'attach-view'; readonly id: number; readonly src: string }
  | { readonly kind: 'detach-view'; readonly id: number }
  | { readonly kind: 'reload-view'; readonly id: number; readonly ignoresCache: boolean }
  | { readonly kind: 'mute-view'; readonly id: number; readonly isMuted: boolean };

interface Heard {
  readonly url?: string;
  readonly replaces?: boolean;
  readonly errorCode?: number;
}

// Without the rights to lead the window elsewhere and to put files on the disk.
const SANDBOX = 'allow-scripts allow-same-origin allow-forms allow-popups allow-modals';

/** Electron's number for a load that was given up. */
export const ABORTED = -3;

/**
 * Gives the page Electron's `<webview>` tag, as far as the workbench uses it. The web page stands in
 * a frame; the host tells what happens in it.
 */
export function installWebviewTag(tell: (message: WebviewMessage) => void) {
  const tags = new Map<number, Webview>();
  let lastId = 0;

  class Webview extends HTMLElement {
    static readonly observedAttributes = ['title'];
    readonly #frame = document.createElement('iframe');
    #id = 0;
    #entries: string[] = [];
    #index = -1;
    /** The entry that a step through the history leads to. */
    #target: number | undefined;
    /** Whether the next page is one that somebody has asked for here. */
    #isAsked = false;

    connectedCallback(): void {
      this.#id = ++lastId;
      tags.set(this.#id, this);
      this.#frame.setAttribute('sandbox', SANDBOX);
      // Its author gives it the focus. Else letters that are meant for a manuscript would land there.
      this.#frame.allow = "focus-without-user-activation 'none'";
      this.#frame.style.cssText = 'flex:1;border:0;width:100%;height:100%;background:#fff';
      this.append(this.#frame);
      tell({ kind: 'attach-view', id: this.#id, src: this.getAttribute('src') ?? '' });
    }

    attributeChangedCallback(_name: string, _before: string | null, title: string | null): void {
      this.#frame.title = title ?? '';
    }

    disconnectedCallback(): void {
      tags.delete(this.#id);
      tell({ kind: 'detach-view', id: this.#id });
    }

    get frame(): HTMLIFrameElement {
      return this.#frame;
    }

    hear(name: string, detail: Heard = {}): void {
      const { url = '', replaces = false, errorCode } = detail;
      if (name === 'did-attach') {
        this.#open(this.getAttribute('src') ?? 'about:blank');
        this.dispatchEvent(new Event('dom-ready'));
      } else if (name === 'load') this.#open(url);
      else {
        if (name.startsWith('did-navigate')) this.#remember(url, replaces);
        // The browser's own page about a failure stands in the frame until the next one is there.
        if (errorCode === ABORTED) this.#target = undefined;
        else if (name === 'did-fail-load') this.#frame.style.visibility = 'hidden';
        if (name === 'did-navigate') this.#frame.style.visibility = '';
        this.dispatchEvent(Object.assign(new Event(name), detail));
      }
    }

    getURL = () => this.#entries[this.#index] ?? '';
    canGoBack = () => this.#index > 0;
    canGoForward = () => this.#index < this.#entries.length - 1;
    goBack = () => this.#step(-1);
    goForward = () => this.#step(1);
    reload = () => tell({ kind: 'reload-view', id: this.#id, ignoresCache: false });
    reloadIgnoringCache = () => tell({ kind: 'reload-view', id: this.#id, ignoresCache: true });
    setAudioMuted = (isMuted: boolean) => tell({ kind: 'mute-view', id: this.#id, isMuted });
    async loadURL(url: string): Promise<void> {
      this.#open(url);
    }

    /** The window's own history knows nothing of it. */
    #open(url: string): void {
      this.#isAsked = true;
      this.#frame.contentWindow?.location.replace(url);
    }

    #step(by: number): void {
      const url = this.#entries[this.#index + by];
      if (url === undefined) return;
      this.#target = this.#index + by;
      this.#open(url);
    }

    #remember(url: string, replaces: boolean): void {
      const isAsked = this.#isAsked;
      this.#isAsked = false;
      if (url === 'about:blank' && this.#index < 0) return;
      if (this.#target !== undefined) {
        this.#index = this.#target;
        this.#target = undefined;
        this.#entries[this.#index] = url;
      } else if (replaces && !isAsked && this.#index >= 0) {
        this.#entries[this.#index] = url;
      } else if (url !== this.getURL()) {
        this.#entries = [...this.#entries.slice(0, this.#index + 1), url];
        this.#index += 1;
      }
    }
  }

  // For some seconds after its author has touched it, a site may take the focus all the same.
  let last: EventTarget | null = null;
  window.addEventListener('focusin', ({ target }) => {
    if (!(target instanceof HTMLIFrameElement)) last = target;
  });
  window.addEventListener('blur', () =>
    setTimeout(() => {
      const isOutOfSight = document.activeElement?.closest('[inert]');
      if (isOutOfSight && last instanceof HTMLElement) last.focus({ preventScroll: true });
    }),
  );

  customElements.define('inkloom-webview', Webview);
  const createElement = document.createElement.bind(document);
  document.createElement = ((name: string, options?: ElementCreationOptions) =>
    name === 'webview' ? new Webview() : createElement(name, options)) as typeof createElement;

  return {
    frameOf: (id: number) => tags.get(id)?.frame,
    hear: (id: number, name: string, detail?: object) => tags.get(id)?.hear(name, detail),
  };
}
