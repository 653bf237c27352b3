/** What a release of the pages tells about itself. */
export interface ReleaseManifest {
  readonly version: string;
  /** The versions of the bridge that its pages can work with. */
  readonly bridgeMin: number;
  readonly bridgeMax: number;
  readonly capabilities: readonly string[];
  /** A digest of all that its pages and their host say to each other. */
  readonly contract: string;
  /** Its first page, as a path below the page directory. */
  readonly entry: string;
  readonly publishedAt: string;
  /** Each file below the release's folder with the SHA-256 of its bytes, in lower-case hex. */
  readonly files: Readonly<Record<string, string>>;
}

/**
 * The text that is signed. Whoever checks it has these very characters before them, and need not know
 * how they were written.
 */
export const textToSign = (manifest: ReleaseManifest): string =>
  JSON.stringify(manifest).slice(0, -1);

/** The manifest as it is published, with its signature in Base64 as the last field. */
export const joinManifest = (signed: string, signature: string): string =>
  `${signed},"signature":"${signature}"}\n`;

/** The signed text of a published manifest and its signature; none where it does not end in one. */
export function splitManifest(
  text: string,
): { readonly signed: string; readonly signature: string } | undefined {
  const [end, signature] = /,"signature":"([A-Za-z0-9+/]{86}==)"\}\r?\n?$/.exec(text) ?? [];
  return end && signature ? { signed: text.slice(0, -end.length), signature } : undefined;
}
