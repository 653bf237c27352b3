import { createContext } from 'react';
import type { FileAliases } from './fileLinks';

/** What a text needs to make its files and pictures reachable. */
export interface FileLinks {
  readonly projectId: string;
  readonly aliases: FileAliases;
  /** Opens a file of the project beside the conversation. */
  readonly openFile: (path: string) => void;
}

/** Without a provider, names of files stay plain text. */
export const FileLinksContext = createContext<FileLinks | null>(null);
