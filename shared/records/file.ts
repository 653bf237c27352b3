export interface ProjectFileEntry {
  readonly name: string;
  /** Relative to the project folder, with "/" separators. */
  readonly path: string;
  readonly kind: 'file' | 'directory';
  /** In bytes; only files have one. */
  readonly size?: number;
  readonly updatedAt: string;
}

/** What lies in a folder. The stamp changes with it. */
export interface FolderListing {
  readonly stamp: string;
  readonly entries: readonly ProjectFileEntry[];
}

/** A file that somebody follows. The stamp changes with its text. */
export interface FileNews {
  readonly stamp: string;
  readonly file: ProjectFileContent;
}

export interface ProjectFileContent {
  readonly path: string;
  readonly content: string;
  readonly updatedAt: string;
  /** It is a link that leads out of the work: only its author may look at it, and nobody writes. */
  readonly isOutside?: boolean;
  /** Its encoding is not the one that documents are written in. */
  readonly isReadOnly?: boolean;
  /** Whether an agent has left out what was saved there beside it, and it had not read. Unknown where nobody watched. */
  readonly lacksSaved?: boolean;
  /** What was saved there, without the words that this agent had not read. */
  readonly writtenFrom?: string;
}

/** A search ends with so many hits. */
export const MAX_SEARCH_HITS = 80;

export interface ProjectSearchHit {
  readonly path: string;
  /** Counted from 1. */
  readonly line: number;
  readonly preview: string;
}

export interface CopyExternalFilesResult {
  readonly copied: readonly string[];
}

/** What a run did to one file, with what it takes to undo and redo it. */
export interface ProjectFileChange {
  readonly id: string;
  readonly action: 'create' | 'modify' | 'delete';
  readonly path: string;
  readonly diff?: string;
  readonly previousContent?: string;
  readonly nextContent?: string;
  /** SHA-256 of the file before the run, where the record does not hold its text. */
  readonly previousHash?: string;
  /** SHA-256 of the file as the run left it; older records have none. */
  readonly nextHash?: string;
  /** SHA-256 of the file at the end of the run, where its author had written on in it by then. */
  readonly endHash?: string;
  /** The folders that came or went together with the file, the outer ones first. */
  readonly ownFolders?: readonly string[];
  /** Another run has written to the file as well meanwhile: where nobody can tell the two apart, an undo takes that along. */
  readonly hasOtherWriter?: true;
  /** Another program has written to the file meanwhile as well, and the agent has not read that. */
  readonly isPartlyUnseen?: true;
  /** SHA-256 of what the agent has written there itself, where words came back into it that it had left out unread. */
  readonly writtenHash?: string;
  /** A command was at work meanwhile: what others wrote beside it counts as its work. */
  readonly isBesideCommand?: true;
  /** It was text in UTF-8 before the run and is none after it, as a command leaves it that takes another encoding. */
  readonly isGarbled?: true;
  readonly status: 'applied';
}

export interface SkippedFileChange {
  readonly path: string;
  readonly reason: string;
}

export interface FileChangeRevertResult {
  readonly reverted: readonly string[];
  /** Of several changes to one file, an earlier one may stay as it is. */
  readonly changeIds: readonly string[];
  readonly skipped: readonly SkippedFileChange[];
}

export interface FileChangeApplyResult extends Omit<FileChangeRevertResult, 'reverted'> {
  readonly applied: readonly string[];
}
