/**
 * The release that these pages belong to; none where they came with the program. Those of a release
 * run at its own address.
 */
export function pagesRelease(): string | undefined {
  const { protocol, pathname = '' } = globalThis.location ?? {};
  return protocol === 'https:' ? /\/releases\/([^/]+)\//.exec(pathname)?.[1] : undefined;
}
