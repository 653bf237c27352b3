import { decoded, withoutTrailingSlashes } from '../../shared/addresses';
import { groupBy } from '../../shared/groupBy';
import { normalizeSlashes, parentPath, pathParts, withSlashes } from '../../shared/paths';
import type { ProjectFileEntry } from '../../shared/records/file';

const trimTrailingSlashes = (path: string) => withoutTrailingSlashes(withSlashes(path));

/** The private scheme under which a project's file is linked in a reply. */
const projectFileLinkScheme = 'quenda-file:';

export const projectFileHref = (path: string): string =>
  projectFileLinkScheme + encodeURIComponent(path);

const DRIVE_PATH = /^[a-z]:(?:[\\/]|%5c|%2f)/i;
const URL_SCHEME = /^[a-z][a-z\d+.-]*:/i;

/** "正文/第1章.md:12" names a line, or two: the file is what can be opened. */
const AT_LINE = /^((?:[a-z]:)?[^:]*\.\w+):\d+(?:[:-]\d+)*$/i;
const withoutLine = (address: string) => AT_LINE.exec(address)?.[1] ?? address;

/** Characters beside which a name is only a part of a longer one. Chinese text may touch it. */
const NAME_CHARACTER = /[\w./\\@-]/;

/** The ways in which a reply may name the files of a project. */
export interface FileAliases {
  readonly byPath: ReadonlyMap<string, ProjectFileEntry>;
  readonly byLabel: ReadonlyMap<string, ProjectFileEntry>;
  readonly rootPath: string;
  /**
   * How long the names are that begin with these two characters, the longest first. A long reply in
   * a project of thousands of files is searched by looking up what could be a name.
   */
  readonly lengthsByStart: ReadonlyMap<string, ReadonlySet<number>>;
}

const startOf = (text: string, from = 0) => text.slice(from, from + 2);

function labelsOf(path: string, root: string): string[] {
  const withBackslashes = path.replaceAll('/', '\\');
  const inside = path.includes('/') ? [path, `./${path}`, withBackslashes] : [path, `./${path}`];
  if (!root) return inside;
  return [
    ...inside,
    `${root}/${path}`,
    `${root.replaceAll('/', '\\')}\\${withBackslashes}`,
    `file:///${root.replace(/^\//, '')}/${path}`,
  ];
}

export function buildProjectFileAliases(
  entries: readonly ProjectFileEntry[],
  projectRootPath = '',
): FileAliases {
  const rootPath = trimTrailingSlashes(projectRootPath);
  const files = entries.filter(({ kind }) => kind === 'file');
  const byPath = new Map(files.map((entry) => [normalizeSlashes(entry.path), entry]));
  const byLabel = new Map<string, ProjectFileEntry>();
  const add = (label: string, entry: ProjectFileEntry) => {
    if (label && !byLabel.has(label)) byLabel.set(label, entry);
  };
  for (const [path, entry] of byPath) {
    for (const label of labelsOf(path, rootPath)) add(label, entry);
  }
  for (const [name, [entry, another]] of groupBy(files, ({ name }) => name)) {
    if (entry && !another) add(name, entry);
  }
  return { byPath, byLabel, rootPath, lengthsByStart: lengthsByStart(byLabel.keys()) };
}

function lengthsByStart(labels: Iterable<string>): FileAliases['lengthsByStart'] {
  const longestFirst = [...labels].sort((a, b) => b.length - a.length);
  const groups = groupBy(longestFirst, (label) => startOf(label));
  const lengthsOf = (group: readonly string[]) => new Set(group.map(({ length }) => length));
  return new Map(Array.from(groups, ([start, group]) => [start, lengthsOf(group)]));
}

const isNameCharacter = (character: string | undefined) =>
  character !== undefined && NAME_CHARACTER.test(character);

/** The first name of a file at or after a position; where several begin, the longest. */
export function findFirstAlias(
  text: string,
  from: number,
  { byLabel, lengthsByStart }: FileAliases,
):
  | { readonly index: number; readonly label: string; readonly entry: ProjectFileEntry }
  | undefined {
  for (let index = from; index < text.length; index += 1) {
    const lengths = lengthsByStart.get(startOf(text, index));
    if (!lengths || isNameCharacter(text[index - 1])) continue;
    for (const length of lengths) {
      const label = text.slice(index, index + length);
      const entry = byLabel.get(label);
      if (entry && !isNameCharacter(text[index + length])) return { index, label, entry };
    }
  }
  return undefined;
}

/** The file that a text names, and nothing else. */
export const fileOfLabel = ({ byLabel }: FileAliases, text: string): ProjectFileEntry | undefined =>
  byLabel.get(withoutLine(text));

/** The path that a "file:" address means; another text stays as it is. */
export function pathOfFileAddress(text: string): string {
  if (!/^file:/i.test(text)) return text;
  const url = URL.parse(text);
  const path = url ? decoded(url.pathname) : text.replace(/^file:\/\/\/?/i, '');
  return path.replace(/^\/(?=[a-z]:[\\/])/i, '');
}

/** The project's file that a link in a reply means. */
export function resolveProjectLink(
  aliases: FileAliases,
  address: string,
): ProjectFileEntry | undefined {
  const href = withoutLine(address);
  if (href.startsWith(projectFileLinkScheme)) {
    return aliases.byPath.get(decoded(href.slice(projectFileLinkScheme.length)));
  }
  const isOutside = URL_SCHEME.test(href) && !DRIVE_PATH.test(href) && !/^file:/i.test(href);
  if (!href || isOutside) return undefined;
  const [target = ''] = href.split(/[?#]/);
  const path = normalizeSlashes(pathOfFileAddress(decoded(target)));
  const root = `${aliases.rootPath}/`.toLowerCase();
  const isUnderRoot = root !== '/' && path.toLowerCase().startsWith(root);
  return aliases.byPath.get(isUnderRoot ? path.slice(root.length) : path);
}

const OPENABLE = /\.(?:md|markdown|txt|json|csv|ya?ml)$/i;

/** The parts of the path to which a way leads from a folder; nothing for what lies outside the project. */
function follow(way: string, folder: readonly string[] = []): readonly string[] | undefined {
  const parts = [...folder];
  for (const part of way.split('/')) {
    if (part === '..') {
      if (parts.pop() === undefined) return undefined;
    } else if (part && part !== '.') parts.push(part);
  }
  return parts;
}

/** Where a relative link inside a document leads. */
export function resolveProjectFileLink(basePath: string, address: string): string | undefined {
  const target = withoutLine(address);
  if (!target || /^(?:#|\/\/)/.test(target) || URL_SCHEME.test(target)) return undefined;
  const path = decoded(target.replace(/[?#].*$/s, ''));
  const resolved = follow(path, path.startsWith('/') ? [] : pathParts(parentPath(basePath)));
  return resolved && OPENABLE.test(resolved.join('/')) ? resolved.join('/') : undefined;
}

/** How a document names a file, whose path stands in an address of a page: by the way from its own folder. */
export function fileAddressFrom(documentPath: string, encodedPath: string): string {
  const folder = pathParts(parentPath(documentPath));
  const parts = follow(decoded(encodedPath)) ?? [];
  const fork = parts.findIndex((part, i) => part !== folder[i]);
  const way = [...folder.slice(fork).map(() => '..'), ...parts.slice(fork)].join('/');
  return way.replace(/[%#?&"]/g, encodeURIComponent);
}

/** The addresses that a reply may hold beyond those of the web, which the renderer lets through. */
export const isFileAddress = (href: string): boolean =>
  href.startsWith(projectFileLinkScheme) ||
  /^file:/i.test(href) ||
  DRIVE_PATH.test(href) ||
  AT_LINE.test(href);

/** An address that a browser can open. */
export const isWebAddress = (href: string): boolean => /^(?:https?:|mailto:|\/\/)/i.test(href);
