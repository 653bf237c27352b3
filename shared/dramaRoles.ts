import {
  DRAMA_ROLE_ORDER,
  type DramaPath,
  type DramaRole,
  mayHaveRole,
  readDramaPath,
} from './dramaPaths';
import { baseName, normalizeRelativePath } from './paths';
import { simplified } from './simplified';
import { inNameOrder } from './sorting';
import { isNamedChapter } from './wordCounts';

export { DRAMA_ROLE_ORDER, type DramaRole, isDramaTextPath, roleNamed } from './dramaPaths';

/** Glob patterns by which the author pins files to a role. */
export type DramaRoleConfig = Readonly<Partial<Record<DramaRole, readonly string[]>>>;

/** The files of every configured role, as the host found them. */
export type DramaRolePaths = Readonly<Partial<Record<DramaRole, readonly string[]>>>;

export interface DramaFile {
  readonly path: string;
  readonly name: string;
}

export type DramaRoleGroups = Readonly<Record<DramaRole, readonly DramaFile[]>>;

interface FileEntry {
  readonly path: string;
  readonly name?: string;
}

/** A storyline tells what happens across the episodes; what is planned for each stands elsewhere. */
export const isStoryline = (fileName: string): boolean => simplified(fileName).includes('脉络');

/** The role that a path shows by its own words, folder names included. */
export const detectDramaRole = (path: string): DramaRole | undefined => readDramaPath(path).role;

const topFolder = (path: string): string => path.slice(0, path.indexOf('/') + 1);

/**
 * The role of each path among the others. What only has the number of an episode may as well be made from
 * its script, and is none where another text is called so.
 */
function detectRoles(entries: readonly FileEntry[]): (path: string) => DramaRole | undefined {
  const readings = new Map(
    entries.map(({ path }) => [normalizeRelativePath(path), readDramaPath(path)]),
  );
  const keysOf = ({ role, episodes }: DramaPath) => episodes.map((episode) => `${role} ${episode}`);
  const told = new Set([...readings.values()].filter(({ isTold }) => isTold).flatMap(keysOf));
  // The novel that a drama is made from has other people.
  const chapters = [...readings.keys()].filter(
    (path) => !readings.get(path)?.role && isNamedChapter(path),
  );
  const novels = new Set(chapters.map(topFolder).filter(Boolean));
  return (path) => {
    const reading = readings.get(path);
    if (!reading) return undefined;
    if (novels.has(topFolder(path))) return 'source';
    const givesWay = !reading.isTold && keysOf(reading).some((key) => told.has(key));
    return givesWay ? undefined : reading.role;
  };
}

/**
 * Deliberately not a glob library's rules: "**" needs its slashes, braces are plain characters and
 * letter case does not count.
 */
const globParts = (glob: string): readonly string[] =>
  normalizeRelativePath(glob)
    .replace(/\/$/, '/**')
    .replace(/\*{2,}/g, '**')
    .toLowerCase()
    .match(/\*\*|./gsu) ?? [];

function standsFor(part: string, character: string | undefined): boolean {
  if (part === '**') return true;
  return part === '*' || part === '?' ? character !== '/' : part === character;
}

/**
 * Goes along the path once for each part of the pattern. A regular expression could take for ever, and
 * patterns come with the works of strangers.
 */
function matchesGlob(parts: readonly string[], characters: readonly string[]): boolean {
  // Which beginnings of the path, by their length, the pattern fits so far.
  let fitting = [true, ...characters.map(() => false)];
  for (const part of parts) {
    const before = fitting;
    let isFitting = false;
    fitting = before.map((wasFitting, length) => {
      const goesOn = length > 0 && standsFor(part, characters[length - 1]);
      isFitting = part.startsWith('*')
        ? wasFitting || (isFitting && goesOn)
        : goesOn && before[length - 1] === true;
      return isFitting;
    });
    if (!fitting.includes(true)) return false;
  }
  return fitting.at(-1) === true;
}

function groupFiles(
  entries: readonly FileEntry[],
  roleOf: (path: string) => DramaRole | undefined,
): DramaRoleGroups {
  const groups = Object.fromEntries(
    DRAMA_ROLE_ORDER.map((role) => [role, [] as DramaFile[]]),
  ) as Record<DramaRole, DramaFile[]>;
  const taken = new Set<string>();
  for (const entry of entries) {
    const path = normalizeRelativePath(entry.path);
    if (!mayHaveRole(path) || taken.has(path)) continue;
    taken.add(path);
    const role = roleOf(path);
    if (role) groups[role].push({ path, name: entry.name || baseName(path) });
  }
  for (const role of DRAMA_ROLE_ORDER) {
    groups[role] = inNameOrder(groups[role], ({ path }) => path);
  }
  return groups;
}

const isConfigured = (config: DramaRoleConfig | undefined, role: DramaRole) =>
  (config?.[role]?.length ?? 0) > 0;

/** A configured role holds what its patterns match and nothing else. */
export function resolveDramaRoles(
  entries: readonly FileEntry[],
  config?: DramaRoleConfig,
): DramaRoleGroups {
  const matchers = DRAMA_ROLE_ORDER.flatMap((role) =>
    (config?.[role] ?? []).map((glob) => ({ role, parts: globParts(glob) })),
  );
  const detect = detectRoles(entries);
  return groupFiles(entries, (path) => {
    const characters = matchers.length > 0 ? [...path.toLowerCase()] : [];
    const pinned = matchers.find(({ parts }) => matchesGlob(parts, characters));
    if (pinned) return pinned.role;
    const role = detect(path);
    return role && !isConfigured(config, role) ? role : undefined;
  });
}

/** The table by which pages group files as the host does, without reading the author's patterns. */
export const toDramaRolePaths = (
  groups: DramaRoleGroups,
  config?: DramaRoleConfig,
): DramaRolePaths =>
  Object.fromEntries(
    DRAMA_ROLE_ORDER.filter((role) => isConfigured(config, role)).map((role) => [
      role,
      groups[role].map(({ path }) => path),
    ]),
  );

export function applyDramaRolePaths(
  entries: readonly FileEntry[],
  table: DramaRolePaths = {},
): DramaRoleGroups {
  const listed = new Map(
    DRAMA_ROLE_ORDER.flatMap((role) =>
      (table[role] ?? []).map((path) => [normalizeRelativePath(path), role] as const),
    ),
  );
  const detect = detectRoles(entries);
  return groupFiles(entries, (path) => {
    const role = listed.get(path) ?? detect(path);
    return role && (listed.has(path) || !table[role]) ? role : undefined;
  });
}
