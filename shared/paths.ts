/** A path inside a project: "/" between its parts and none before the first. */
export function normalizeRelativePath(path = ''): string {
  return path.replaceAll('\\', '/').replace(/^\/+/, '');
}
