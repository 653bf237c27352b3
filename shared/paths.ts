/** A path inside a project: "/" between its parts and none before the first. */
export function normalizeRelativePath(path = ''): string {
  return path.replaceAll('\\', '/').replace(/^\/+/, '');
}

export const pathParts = (path: string): readonly string[] => path.split(/[/\\]/).filter(Boolean);

/** The last part of a path; a path without parts is its own name. */
export const baseName = (path: string): string => pathParts(path).at(-1) ?? path;

/** The folder that holds it; empty at the top. */
export const parentPath = (path: string): string => pathParts(path).slice(0, -1).join('/');

/** Every folder above it, the topmost first. */
export const ancestorDirectories = (path: string): readonly string[] =>
  pathParts(path)
    .slice(0, -1)
    .map((_part, index, folders) => folders.slice(0, index + 1).join('/'));
