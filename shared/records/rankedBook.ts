export type BookChannel = 'male' | 'female';

/** A book of the AI library, as the site's rankings list it. */
export interface RankBook {
  readonly id: string;
  readonly title: string;
  readonly author: string;
  readonly category: string;
  /** Its key; `platformLabel` has the name. */
  readonly platform: string;
  readonly coverUrl?: string;
  readonly rankNo?: number;
  readonly wordCount: number;
  readonly readerCount: number;
  readonly serialStatus?: string;
  readonly tags?: readonly string[];
  readonly summary?: string;
}

export interface RankBookPage {
  readonly items: readonly RankBook[];
  readonly total: number;
  readonly perPage: number;
}

/** What the library can be narrowed to. */
export interface RankFacets {
  readonly categories: readonly {
    readonly channel: BookChannel;
    readonly value: string;
    readonly count: number;
  }[];
  readonly platforms: readonly { readonly value: string }[];
}
