export interface ProjectFileEntry {
  readonly name: string;
  /** Relative to the project folder, with "/" separators. */
  readonly path: string;
  readonly kind: 'file' | 'directory';
  readonly size?: number;
  readonly updatedAt?: string;
}

export interface ProjectFileChange {
  readonly id: string;
  readonly action: 'create' | 'modify' | 'delete';
  readonly path: string;
  readonly diff?: string;
  readonly previousContent?: string;
  readonly nextContent?: string;
  readonly status: string;
}
