import { DEVELOPMENT_ORIGIN, parseAddress } from '../shared/addresses';
import { desktop, type Page, type Window } from './desktop/port';
import { remoteDirectory } from './pageDirectory';
import { isDev } from './paths';

const BROWSER_PARTITION = 'persist:inkloom-browser';

interface MediaQuestion {
  readonly isMainFrame: boolean;
  readonly mediaTypes: readonly string[];
  readonly securityOrigin: string | undefined;
  readonly requestingUrl: string | undefined;
}

const originOf = (address = '') => parseAddress(address)?.origin;

/** Our own pages may listen through the microphone, for dictation, and nothing else. */
export function mayRecordAudio(
  question: MediaQuestion,
  trustedOrigins: readonly string[],
  windowAddress: string,
): boolean {
  const isTrusted = (address: string | undefined) =>
    address !== undefined &&
    ((!isDev && address.startsWith('file:')) || trustedOrigins.includes(originOf(address) ?? ''));
  return (
    question.isMainFrame &&
    question.mediaTypes.every((type) => type === 'audio' || type === 'unknown') &&
    (isTrusted(question.securityOrigin) ||
      isTrusted(question.requestingUrl) ||
      (!isDev && windowAddress.startsWith('file:')))
  );
}

export function installPermissionRules(window: Window): void {
  const page = window.webContents;
  const trustedOrigins = [isDev ? DEVELOPMENT_ORIGIN : undefined, originOf(remoteDirectory)].filter(
    (origin) => origin !== undefined,
  );
  const decide = (asking: Page | null, permission: string, question: MediaQuestion) =>
    permission === 'media' &&
    !window.isDestroyed() &&
    asking === page &&
    !asking.isDestroyed() &&
    mayRecordAudio(question, trustedOrigins, page.getURL());

  page.session.setPermissionCheckHandler((asking, permission, requestingOrigin, details) =>
    decide(asking, permission, {
      isMainFrame: details.isMainFrame,
      mediaTypes: details.mediaType ? [details.mediaType] : [],
      securityOrigin: details.securityOrigin ?? requestingOrigin,
      requestingUrl: details.requestingUrl,
    }),
  );
  page.session.setPermissionRequestHandler((asking, permission, answer, details) => {
    const media = details as Electron.MediaAccessPermissionRequest;
    answer(
      decide(asking, permission, {
        isMainFrame: details.isMainFrame,
        mediaTypes: media.mediaTypes ?? [],
        securityOrigin: media.securityOrigin,
        requestingUrl: details.requestingUrl,
      }),
    );
  });

  // What no rule refuses is granted: the sites in the in-app browser get nothing.
  const browser = desktop.session.fromPartition(BROWSER_PARTITION);
  browser.setPermissionCheckHandler(() => false);
  browser.setPermissionRequestHandler((_asking, _permission, answer) => answer(false));
}
