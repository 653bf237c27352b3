/** "/" between the parts, whichever system the path comes from. */
export const withSlashes = (path: string): string => path.replaceAll('\\', '/');

/** The same without the "./" that programs and prose put before a path. */
export const normalizeSlashes = (path: string): string => withSlashes(path).replace(/^\.\/+/, '');

/** A path inside a project: "/" between its parts and none before the first. */
export const normalizeRelativePath = (path = ''): string => withSlashes(path).replace(/^\/+/, '');

/** The one form in which paths of a project are compared, whoever wrote them. */
export const normalizeRelativeProjectPathForComparison = (path: string): string =>
  normalizeRelativePath(normalizeSlashes(path)).toLowerCase();

/**
 * How the agent is told of a file. A stranger's may have line breaks in its name, and would speak there in the
 * author's voice.
 */
export const inOneLine = (path: string): string => path.replace(/[\p{Cc}\p{Zl}\p{Zp}]+/gu, ' ');

/** Whichever system it comes from. */
export const isAbsolutePath = (path: string): boolean => /^(?:[A-Za-z]:)?[\\/]/.test(path);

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
