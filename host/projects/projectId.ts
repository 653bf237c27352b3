const MAX_LENGTH = 48;

/** The id that a project gets from the name its author asked for. */
export function sanitizeProjectId(name: string): string {
  const id = name
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9\u4e00-\u9fa5]+/g, '-')
    .replace(/^-+|-+$/g, '')
    .slice(0, MAX_LENGTH);
  return id || 'project';
}

/** Ids name files and folders, so each must be one part of a path. */
export const isPathSegment = (id: unknown): id is string =>
  typeof id === 'string' && id !== '' && id !== '.' && id !== '..' && !/[/\\\0]/.test(id);

export function requirePathSegment(id: string): string {
  if (!isPathSegment(id)) throw new Error(`Invalid id: ${id}`);
  return id;
}
