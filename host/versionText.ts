type Version = readonly [major: number, minor: number, patch: number];

/** The first "1.2.3" in a text; what stands around it does not count. */
export function parseVersionNumber(text: string): Version | undefined {
  const found = /(?<!\d)(\d+)\.(\d+)\.(\d+)/.exec(text);
  return found ? [Number(found[1]), Number(found[2]), Number(found[3])] : undefined;
}

/** Negative when the left one is older. A text without a version is older than any. */
export function compareVersionText(left: string, right: string): number {
  const a = parseVersionNumber(left);
  const b = parseVersionNumber(right);
  if (!a || !b) return Number(Boolean(a)) - Number(Boolean(b));
  return a[0] - b[0] || a[1] - b[1] || a[2] - b[2];
}

interface Offer<V> {
  readonly latest?: string;
  readonly versions: readonly V[];
}

/** The version that is wanted, else the latest, else whichever comes first. */
export const chooseVersion = <V extends { readonly version?: string }>(
  { versions, latest }: Offer<V>,
  wanted: string | undefined,
): V | undefined =>
  versions.find(({ version }) => version === wanted) ??
  versions.find(({ version }) => version === latest) ??
  versions[0];
