import type { fileChannels } from '../../bridge/channels/files';
import type { Served } from '../../bridge/contract';
import type { Page } from '../channels';
import { chooseExternalFiles, copyExternalFiles } from './externalFiles';
import { awaitFolderNews, listFiles } from './fileListing';
import { awaitFileNews } from './fileNews';
import { readImageDataUrl } from './imagePreviews';
import { deleteProjectFile, readProjectFile, writeProjectFile } from './projectFiles';
import { searchProjectFiles } from './projectSearch';
import {
  applyProjectFileChanges,
  listRevertedChanges,
  revertProjectFileChanges,
} from './revertChanges';

export const fileHandlers: Served<typeof fileChannels, Page> = {
  listFiles,
  awaitFolderNews,
  readFile: readProjectFile,
  awaitFileNews,
  writeFile: writeProjectFile,
  searchFiles: searchProjectFiles,
  deleteProjectFile,
  chooseExternalFiles,
  copyExternalFiles,
  listRevertedChanges,
  applyFileChanges: applyProjectFileChanges,
  revertFileChanges: revertProjectFileChanges,
  readImageDataUrl,
};
