import type Protocol from 'devtools-protocol';
import { DESKTOP_UI_URL } from '../../../shared/addresses';
import { desktopUiUrl } from '../../pageAddresses';
import type { Desktop } from '../port';
import type { DevToolsSession } from './devtools';

type Handler = Parameters<Desktop['protocol']['handle']>[1];

/** Also where the local pages are chosen: what those of the site have kept must be within reach. */
function readDirectory(configured: string | undefined): string {
  try {
    return desktopUiUrl(configured) ?? DESKTOP_UI_URL;
  } catch {
    return DESKTOP_UI_URL;
  }
}

/**
 * The remote directory of the pages: the one place of the web where the host answers for itself. The
 * service that runs beside the workbench stands in for the maker's site.
 */
export class PageSite {
  readonly #directory: string;
  readonly #service: string | undefined;
  #handler: Handler | undefined;

  constructor(env: NodeJS.ProcessEnv) {
    this.#directory = readDirectory(env.INKLOOM_DESKTOP_UI_URL);
    const account = env.INKLOOM_ACCOUNT_BASE_URL ?? '';
    this.#service = /^http:\/\/127\.0\.0\.1:\d+$/.test(account) ? `${account}/desktop/` : undefined;
  }

  get origin(): string {
    return new URL(this.#directory).origin;
  }

  /** What the browser holds back until it has been answered here. */
  get pattern(): Protocol.Fetch.RequestPattern {
    return { urlPattern: `${this.#directory}*` };
  }

  fetch: Desktop['net']['fetch'] = (request, options) => {
    const address = typeof request === 'string' ? request : request.url;
    const isOnSite = address.startsWith(this.#directory);
    return isOnSite && this.#service
      ? fetch(this.#service + address.slice(this.#directory.length), options)
      : fetch(request, options);
  };

  handle: Desktop['protocol']['handle'] = (_scheme, handler) => {
    this.#handler = handler;
  };

  /** Whether the request is for this directory, and so has been dealt with. */
  answer(session: DevToolsSession, { requestId, request }: Protocol.Fetch.RequestPausedEvent) {
    const isOnSite = request.url.startsWith(this.#directory);
    if (!isOnSite || !this.#handler) return false;
    void this.#handler(new Request(request.url))
      .then(async (response) => {
        session.tell('Fetch.fulfillRequest', {
          requestId,
          responseCode: response.status,
          responseHeaders: [...response.headers].map(([name, value]) => ({ name, value })),
          body: Buffer.from(await response.arrayBuffer()).toString('base64'),
        });
      })
      .catch(() => session.tell('Fetch.failRequest', { requestId, errorReason: 'Failed' }));
    return true;
  }
}
