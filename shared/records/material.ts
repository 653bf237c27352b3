/** A folder of writing material that the maker offers. */
export interface MaterialRecord {
  readonly id: string;
  readonly name: string;
  readonly description?: string;
  readonly category?: string;
  readonly tags: readonly string[];
  /** The version in use; a list of what is on offer names none. */
  readonly version?: string;
  readonly latestVersion?: string;
  readonly packageUrl?: string;
  readonly readme?: string;
  readonly readmeContent?: string;
  readonly updatedAt?: string;
}

export interface MaterialRefreshResult {
  /** The address that answered; it may be a mirror. */
  readonly hubUrl: string;
  readonly updatedAt?: string;
  readonly materialCount: number;
}

export interface MaterialUseResult {
  readonly material: MaterialRecord;
  /** Where it now lies in the project. */
  readonly copiedPath: string;
}
