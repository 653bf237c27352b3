/** A path inside a project: "/" between its parts and none before the first. */
export function normalizeRelativePath(path = ''): string {
  return path.replaceAll('\\', '/').replace(/^\/+/, '');
}

const partsOf = (path: string): readonly string[] => path.split(/[/\\]/).filter(Boolean);

/** The last part of a path; a path without parts is its own name. */
export const baseName = (path: string): string => partsOf(path).at(-1) ?? path;

/** The folder that holds it; empty at the top. */
export const parentPath = (path: string): string => partsOf(path).slice(0, -1).join('/');
