export type ProjectScene = 'novel' | 'short-drama';

/** One work: a folder of the author's documents and the records that belong to it. */
export interface ProjectRecord {
  readonly id: string;
  readonly name: string;
  readonly description: string;
  readonly createdAt: string;
  readonly updatedAt: string;
  readonly lastConversationId?: string;
  readonly scene: ProjectScene;
  readonly folderPath: string;
}

export interface CreateProjectInput {
  readonly name: string;
  readonly description?: string;
  /** An existing or wanted folder of the author's own; without one the workbench makes it. */
  readonly folderPath?: string;
  readonly scene?: ProjectScene;
}

/** A folder that was chosen may be that of a work: a moved one, or a copy of it. */
export interface FolderQuestion {
  readonly projectId: string;
  readonly name: string;
  /** Where its folder was when it was used last. */
  readonly lastPlace: string;
  /** Whether there is none any more, or its disk is not connected. */
  readonly isGone: boolean;
}

/** Where new data is written. */
export interface DataDirectoryInfo {
  readonly root: string;
  readonly source: 'install-drive' | 'legacy';
}

export interface UserWorkspacePaths {
  readonly workspacePath: string;
  readonly projectsPath: string;
}
