export type ProjectScene = 'novel' | 'short-drama';

/** One work: a folder of the author's documents and the records that belong to it. */
export interface ProjectRecord {
  readonly id: string;
  readonly name: string;
  readonly description: string;
  readonly createdAt: string;
  readonly updatedAt: string;
  readonly lastConversationId?: string | null;
  readonly scene: ProjectScene;
  readonly folderPath: string;
}

export interface DataDirectoryInfo {
  readonly root: string;
  readonly source: 'install-drive' | 'legacy';
}
