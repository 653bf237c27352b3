import { desktop } from '../desktop/port';
import { trustedUiUrl } from '../pageAddresses';
import { contentTypeOf } from './contentTypes.mjs';
import type { Release } from './manifest';

interface Served {
  readonly files: Release['files'];
  readonly readFile: (digest: string) => Promise<Uint8Array | undefined>;
}

/** What this process has opened, by directory: a page that is on its way out still asks for files. */
const served = new Map<string, Served>();

/** Whether an address is one of a release that this host serves itself. */
export const isReleasePage = (address: string): boolean =>
  [...served.keys()].some((directory) => trustedUiUrl(address, directory));

const pathIn = (directory: string, { pathname }: URL): string | undefined => {
  try {
    return decodeURI(pathname.slice(new URL(directory).pathname.length));
  } catch {
    return undefined;
  }
};

/** Answers with the checked files alone; whatever else the pages ask of the web passes on unchanged. */
async function answer(request: Request): Promise<Response> {
  const address = new URL(request.url);
  const [directory, release] = [...served].find(([each]) => request.url.startsWith(each)) ?? [];
  if (!directory || !release) {
    return desktop.net.fetch(request, { bypassCustomProtocolHandlers: true });
  }
  const path = pathIn(directory, address) ?? '';
  const digest = release.files.get(path);
  const bytes = digest && (await release.readFile(digest));
  if (!bytes) return new Response(null, { status: 404 });
  return new Response(new Uint8Array(bytes), {
    headers: { 'Content-Type': contentTypeOf(path), 'Cache-Control': 'no-cache' },
  });
}

/** Lets the pages of a release run at the address at which it was published. */
export function serveRelease(
  { directory, files }: Pick<Release, 'directory' | 'files'>,
  readFile: Served['readFile'],
): void {
  if (served.size === 0) desktop.protocol.handle('https', answer);
  served.set(directory, { files, readFile });
}
