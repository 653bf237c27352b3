import type { WebviewTag } from 'electron';
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { errorText } from '../../stores/errorText';
import { normalizeWebUrl } from './webAddress';

const LOAD_FAILED = '页面加载失败';
/** A load that ended without another page: a download, or a site that its author has let stay. */
const ABORTED = -3;
export const UNTITLED = '新标签页';

/** The tag tells more than its types say. */
type DidNavigateEvent = Electron.DidNavigateEvent & { readonly httpResponseCode: number };

export interface WebviewListeners {
  readonly onTitleChange?: (title: string) => void;
  readonly onUrlChange?: (url: string) => void;
}

interface WebviewOptions extends WebviewListeners {
  /** Whether another page stands in the place of its tab: nobody could tell where a sound comes from. */
  readonly isAway: boolean;
  /** Whether a site's own page about an error is shown, or counts as a failed load. */
  readonly showsErrorPages: boolean;
}

/** A web page in its tag, as its tab shows it. */
export function useWebview(initialTitle: string, initialUrl: string, options: WebviewOptions) {
  // Read once: what the page does later never loads it anew.
  const [startUrl] = useState(() => normalizeWebUrl(initialUrl));
  const [url, setUrl] = useState(startUrl);
  /** What the author types in the place of the page's address, before the first letter null. */
  const [typed, setTyped] = useState<string | null>(null);
  const hasFocus = useRef(false);
  const [title, setTitle] = useState(initialTitle);
  const [history, setHistory] = useState({ canGoBack: false, canGoForward: false });
  const [isLoading, setLoading] = useState(startUrl !== '');
  const [error, setError] = useState('');
  const [view, setView] = useState<WebviewTag | null>(null);
  /** The tag takes no orders before its first page is there: an address waits until then. */
  const waiting = useRef<string | null>('');
  const latest = useRef(options);
  latest.current = options;

  const load = (tag: WebviewTag, next: string) =>
    tag.loadURL(next).catch((reason) => {
      // The tag tells of failed loads itself; a load that gave way to another is none.
      if (`${reason}`.includes('ERR_ABORTED')) return;
      setLoading(false);
      setError(errorText(reason, LOAD_FAILED));
    });

  // A program that is older than these pages may not know how.
  const mute = (tag: WebviewTag) => tag.setAudioMuted?.(latest.current.isAway);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a tag is listened to once, before it says its first word.
  useLayoutEffect(() => {
    if (!view) return;
    const sync = (reported = view.getURL()) => {
      const current = reported === 'about:blank' ? '' : reported;
      setUrl(current);
      // It stays while the author is at it, wherever the page goes.
      if (!hasFocus.current) setTyped(null);
      setHistory({ canGoBack: view.canGoBack(), canGoForward: view.canGoForward() });
      if (current) latest.current.onUrlChange?.(current);
    };
    const heard = {
      'dom-ready': () => {
        const next = waiting.current;
        waiting.current = null;
        mute(view);
        if (next) void load(view, next);
      },
      'did-navigate': ({ url: reached, httpResponseCode: status }: DidNavigateEvent) => {
        const isRefused = status >= 400 && !latest.current.showsErrorPages;
        setError(isRefused ? `${LOAD_FAILED}（${status}）` : '');
        sync(reached);
      },
      'did-navigate-in-page': (event: Electron.DidNavigateInPageEvent) => {
        if (event.isMainFrame) sync(event.url);
      },
      'page-title-updated': (event: Electron.PageTitleUpdatedEvent) => {
        const next = event.title.trim() || UNTITLED;
        setTitle(next);
        latest.current.onTitleChange?.(next);
      },
      'did-fail-load': (event: Electron.DidFailLoadEvent) => {
        if (!event.isMainFrame) return;
        if (event.errorCode === ABORTED) return sync();
        setLoading(false);
        setError(event.errorDescription || LOAD_FAILED);
        sync(event.validatedURL);
      },
      'did-start-loading': () => {
        setError('');
        setLoading(true);
      },
      'did-stop-loading': () => setLoading(false),
    };
    const entries = Object.entries(heard) as [string, EventListener][];
    for (const [name, listener] of entries) view.addEventListener(name, listener);
    return () => {
      for (const [name, listener] of entries) view.removeEventListener(name, listener);
    };
  }, [view]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: with each change of it.
  useEffect(() => {
    if (view && waiting.current === null) mute(view);
  }, [view, options.isAway]);

  const open = (text: string) => {
    const next = normalizeWebUrl(text);
    if (!next) return setError('请输入有效的 http 或 https 链接');
    setTyped(null);
    setUrl(next);
    setError('');
    latest.current.onUrlChange?.(next);
    if (waiting.current !== null) waiting.current = next;
    else if (view) void load(view, next);
  };
  const noteFocus = (isFocused: boolean) => {
    hasFocus.current = isFocused;
  };
  const reload = (ignoresCache = false) => {
    if (!view || !url) return;
    setError('');
    if (ignoresCache) view.reloadIgnoringCache();
    else view.reload();
  };
  const page = { startUrl, typed, url, title, isLoading, error, ...history };
  return { ...page, view, setView, type: setTyped, noteFocus, open, reload };
}
