import {
  ArrowLeft,
  ArrowRight,
  Copy,
  Ellipsis,
  Globe,
  RotateCw,
  TriangleAlert,
} from 'lucide-react';
import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { bridge } from '../../bridge/bridge';
import { resolveDesktopBridge } from '../../bridge/targets';
import { Button, IconButton } from '../../kit/Button';
import { Icon, Spinner } from '../../kit/Icon';
import { Menu, MenuItem } from '../../kit/Menu';
import { ProgressBar } from '../../kit/ProgressBar';
import style from './browser.module.css';
import { UNTITLED, useWebview, type WebviewListeners } from './useWebview';

const SLOW_MS = 10_000;
/** Shared by all tabs, and kept from one start to the next. */
const PARTITION = 'persist:inkloom-browser';
/** As a text: React leaves out a bare `true`, and links for a new tab would do nothing. */
const withPopups = { allowpopups: 'true' } as unknown as { readonly allowpopups: boolean };

const copy = (text: string) =>
  bridge
    .writeClipboardText(text)
    .catch(() => navigator.clipboard.writeText(text))
    .catch(() => {});

function Toolbar({ page }: { readonly page: ReturnType<typeof useWebview> }) {
  const { view, url, typed, isLoading } = page;
  const address = typed ?? url;
  const field = useRef<HTMLInputElement>(null);
  // The first letter takes the place of all of it, also where the page has just changed it.
  // biome-ignore lint/correctness/useExhaustiveDependencies: with each address of the page.
  useLayoutEffect(() => {
    if (typed === null && document.activeElement === field.current) field.current?.select();
  }, [url]);
  return (
    <form
      className={style.toolbar}
      onSubmit={(event) => {
        event.preventDefault();
        page.open(address);
      }}
    >
      <IconButton
        icon={ArrowLeft}
        title="后退"
        disabled={!page.canGoBack}
        onClick={() => view?.goBack()}
      />
      <IconButton
        icon={ArrowRight}
        title="前进"
        disabled={!page.canGoForward}
        onClick={() => view?.goForward()}
      />
      <IconButton
        icon={RotateCw}
        title="刷新"
        disabled={!url}
        isBusy={isLoading}
        onClick={() => page.reload()}
      />
      <input
        ref={field}
        // biome-ignore lint/a11y/noAutofocus: typed anywhere else, an address would go to the agent.
        autoFocus={!url}
        aria-label="网址"
        placeholder="输入 URL"
        spellCheck={false}
        value={address}
        onChange={(event) => page.type(event.target.value)}
        onBlur={() => page.noteFocus(false)}
        onFocus={(event) => {
          page.noteFocus(true);
          event.target.select();
        }}
      />
      <Menu align="end" trigger={<IconButton icon={Ellipsis} title="浏览器菜单" />}>
        <MenuItem icon={Copy} disabled={!url} onSelect={() => void copy(url)}>
          复制链接
        </MenuItem>
        <MenuItem icon={RotateCw} disabled={!url} onSelect={() => page.reload(true)}>
          强制刷新
        </MenuItem>
      </Menu>
      {isLoading && <ProgressBar label="正在载入网页" className={style.progress} />}
    </form>
  );
}

/** Stands in for the toolbar while a page without one loads. */
function Opening({ title, url }: { readonly title: string; readonly url: string }) {
  const [isSlow, setSlow] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setSlow(true), SLOW_MS);
    return () => clearTimeout(timer);
  }, []);
  return (
    <Note icon={<Spinner size={24} />} title={`正在打开${title}…`}>
      首次打开可能需要几秒。
      {isSlow && url && (
        <>
          {' 如页面一直不显示，可'}
          <a href={url} target="_blank" rel="noreferrer">
            在新窗口打开
          </a>
          。
        </>
      )}
    </Note>
  );
}

/** Lies over the page. */
function Note({
  icon,
  title,
  children,
}: {
  readonly icon: ReactNode;
  readonly title: string;
  readonly children: ReactNode;
}) {
  return (
    <div className={`empty ${style.note}`}>
      {icon}
      <div>
        <b>{title}</b>
        {children}
      </div>
    </div>
  );
}

export interface BrowserTabProps extends WebviewListeners {
  readonly initialTitle?: string;
  readonly initialUrl?: string;
  readonly showToolbar?: boolean;
  readonly isAway?: boolean;
}

/** A web page inside the workbench. */
export function BrowserTab({
  initialTitle = UNTITLED,
  initialUrl = '',
  showToolbar = true,
  isAway = false,
  ...listeners
}: BrowserTabProps) {
  // Without a toolbar nothing leads away from such a page.
  const options = { ...listeners, isAway, showsErrorPages: showToolbar };
  const page = useWebview(initialTitle, initialUrl, options);
  const { title, url, isLoading, error } = page;
  const canEmbed = resolveDesktopBridge() !== undefined;
  return (
    <section className={`fill ${style.browser}`} aria-label={title ? `浏览器：${title}` : '浏览器'}>
      {showToolbar && <Toolbar page={page} />}
      <div className={style.place}>
        {canEmbed && (
          <webview
            ref={page.setView as (tag: HTMLElement | null) => void}
            className={style.view}
            title={title || '网页'}
            src={page.startUrl || 'about:blank'}
            partition={PARTITION}
            {...withPopups}
          />
        )}
        {!url && !error && (
          <Note icon={<Icon of={Globe} size={24} />} title="开始浏览">
            输入 URL 以打开页面
          </Note>
        )}
        {url && !canEmbed && (
          <Note icon={<Icon of={Globe} size={24} />} title="请在桌面应用中浏览">
            普通网页预览无法绕过目标站点的嵌入限制。
          </Note>
        )}
        {canEmbed && !showToolbar && isLoading && !error && <Opening title={title} url={url} />}
        {error && (
          <Note icon={<Icon of={TriangleAlert} size={24} />} title="无法打开页面">
            <p role="alert">{error}</p>
            {url && (
              <Button isSmall onClick={() => page.open(url)}>
                重试
              </Button>
            )}
          </Note>
        )}
      </div>
    </section>
  );
}
