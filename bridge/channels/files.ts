import type {
  CopyExternalFilesResult,
  FileChangeApplyResult,
  FileChangeRevertResult,
  FileNews,
  FolderListing,
  ProjectFileChange,
  ProjectFileContent,
  ProjectFileEntry,
  ProjectSearchHit,
} from '../../shared/records/file';
import type { RunReference } from '../../shared/records/run';
import { request } from '../contract';

/** The documents of a work, and whatever else lies in its folder. */
export const fileChannels = {
  listFiles: request<
    (
      projectId: string,
      directoryPath?: string,
      includeHiddenDirectories?: boolean,
      recursive?: boolean,
    ) => ProjectFileEntry[]
  >('files:list', { defaults: [undefined, '', false, false] }),
  /**
   * Several folders in one question. Fails where `files:list` finds nothing because the whole work is away.
   * Null stands for a folder that is still as its known stamp tells; when all are, the answer waits for
   * something new, for half a minute at most.
   */
  awaitFolderNews:
    request<
      (
        projectId: string,
        folders: readonly string[],
        includeHiddenDirectories: boolean,
        knownStamps?: readonly (string | undefined)[],
      ) => (FolderListing | null)[]
    >('files:awaitFolderNews'),
  readFile: request<(projectId: string, filePath: string) => ProjectFileContent>('files:read'),
  /** The same for one file. */
  awaitFileNews:
    request<(projectId: string, filePath: string, knownStamp?: string) => FileNews | null>(
      'files:awaitNews',
    ),
  /** False when the document no longer holds `startedFrom`; it is then left alone. */
  writeFile:
    request<
      (projectId: string, filePath: string, content: string, startedFrom?: string) => boolean
    >('files:write'),
  searchFiles: request<(projectId: string, query: string) => ProjectSearchHit[]>('files:search'),
  deleteProjectFile: request<(projectId: string, filePath: string) => void>('files:delete'),
  chooseExternalFiles: request<(projectId?: string) => RunReference[]>('files:chooseExternal'),
  copyExternalFiles: request<
    (
      projectId: string,
      sourcePaths: readonly string[],
      directoryPath?: string,
    ) => CopyExternalFilesResult
  >('files:copyExternal', { defaults: [undefined, undefined, ''] }),
  /** The ids of those that could be applied again: their files are as they were before them. */
  listRevertedChanges:
    request<(projectId: string, changes: readonly ProjectFileChange[]) => string[]>(
      'files:reverted',
    ),
  applyFileChanges:
    request<(projectId: string, changes: readonly ProjectFileChange[]) => FileChangeApplyResult>(
      'files:applyChanges',
    ),
  /** `others` are those that the same reply has made as well. */
  revertFileChanges:
    request<
      (
        projectId: string,
        changes: readonly ProjectFileChange[],
        others?: readonly ProjectFileChange[],
      ) => FileChangeRevertResult
    >('files:revertChanges'),
  /** One of more bytes than the budget comes smaller, where it can. */
  readImageDataUrl:
    request<(projectId: string, imagePath: string, budget?: number) => string>('images:dataUrl'),
};
