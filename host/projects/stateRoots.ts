import { join } from 'node:path';
import { isFilledText } from '../../shared/jsonValues';
import { desktop } from '../desktop/port';
import { resolveDataRoot, workspaceFolder } from './dataRoots';

/** The hidden project that carries the conversations and runs of book deconstruction. */
export const BOOK_DECON_CONTAINER_ID = '__book-decon__';

/** Runs there take books apart: they have no work before them, and no author at their side. */
export const isBookContainer = ({ id }: { readonly id: string }): boolean =>
  id === BOOK_DECON_CONTAINER_ID;

/** The library of reference books belongs to no work, and lies in one place whatever the data root. */
export const bookDeconRoot = (): string =>
  join(desktop.app.getPath('userData'), 'quenda-workspace', 'book-deconstruction');

/** The container's documents and records lie in one folder. */
export const bookDeconFolder = (): string => join(bookDeconRoot(), '.container');

const recorded = new Map<string, string>();

/** In the author's home, unless the index says otherwise. */
export const usualProjectStateRoot = (id: string): string =>
  join(workspaceFolder(), 'projects', id);

export async function projectStateRootForNewProject(id: string): Promise<string> {
  const { root, source } = await resolveDataRoot();
  return source === 'install-drive' ? join(root, 'project-state', id) : usualProjectStateRoot(id);
}

export function seedProjectStateRoots(
  entries: readonly { readonly id: string; readonly stateRoot?: string }[],
): void {
  recorded.clear();
  for (const { id, stateRoot } of entries) if (isFilledText(stateRoot)) recorded.set(id, stateRoot);
}

export const rememberProjectStateRoot = (id: string, root: string) => recorded.set(id, root);
export const forgetProjectStateRoot = (id: string) => recorded.delete(id);

/** Where a project's records lie: conversations, runs, results, statistics. */
export const projectStateRootOf = (id: string): string =>
  recorded.get(id) ?? usualProjectStateRoot(id);

/** The same, for the hidden container too. */
export const projectStateRoot = (id: string): string =>
  id === BOOK_DECON_CONTAINER_ID ? bookDeconFolder() : projectStateRootOf(id);
