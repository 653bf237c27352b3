/** Everything that the workbench recorded about a project, in one zip file in its folder. */
export interface ProjectLogExportResult {
  readonly filePath: string;
  readonly entries: number;
  /** The size of the file. */
  readonly bytes: number;
}

/** The one-time import of the account's cloud projects. The lists hold their ids in the cloud. */
export interface CloudProjectSyncResult {
  readonly triggered: boolean;
  /** Why nothing was imported, when it was not triggered. */
  readonly reason?: string;
  readonly synced: readonly string[];
  /** Too large, or not meant to be imported. */
  readonly skipped: readonly string[];
  readonly failed: readonly string[];
}
