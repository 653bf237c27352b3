/** Written into the program by whoever gathers it, and by nothing that happens later. */
interface GatheredPages {
  /** The public keys of those whose releases it opens, each an SPKI in Base64. */
  readonly releaseKeys: readonly string[];
  /** When the pages were built that it brings along. */
  readonly builtAt: string;
  /** A digest of all that its host and its pages say to each other. */
  readonly contract: string;
}

declare const GATHERED_PAGES: GatheredPages;

const gathered: GatheredPages | undefined =
  typeof GATHERED_PAGES === 'undefined' ? undefined : GATHERED_PAGES;

/** None in a program that was not gathered, and in one whose maker publishes no pages. */
export const releaseKeys = (): readonly string[] => gathered?.releaseKeys ?? [];

/** No release that is older than these pages takes their place. */
export const localPagesBuiltAt = (): number => Date.parse(gathered?.builtAt ?? '') || 0;

export const ownContract = (): string | undefined => gathered?.contract;
