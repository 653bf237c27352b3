import { stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isRecord, rawTextOf } from '../../shared/jsonValues';
import { pathParts } from '../../shared/paths';
import { fileExists } from '../disk/existence';
import { readJsonFile } from '../disk/jsonFiles';
import { isReachable } from '../disk/reachFolder';

/** Where a work and its records lie. */
interface Places {
  readonly folderPath: string;
  readonly stateRoot: string;
}

/** Where the workbench of today's home keeps what it makes. */
export interface Home {
  readonly home: string;
  /** Where the records of a work lie, unless its entry says otherwise. */
  readonly usualStateRoot: (id: string) => string;
  /** Where the folders of works lie that were made without one. */
  readonly projectsPath: string;
}

const endsWith = (parts: readonly string[], end: readonly string[]): boolean =>
  parts.length > end.length && end.every((part, i) => parts.at(i - end.length) === part);

/** The home in which records lay, by its parts: the path may come from another system. */
function homeOf(id: string, stateRoot: string): readonly string[] | undefined {
  const parts = pathParts(stateRoot);
  const usual = ['.quenda', 'projects', id];
  return endsWith(parts, usual) ? parts.slice(0, -usual.length) : undefined;
}

/** The places of today's home to which a folder may have been copied along with the records. */
export function copiesOf(
  id: string,
  { folderPath, stateRoot }: Places,
  { home, projectsPath }: Pick<Home, 'home' | 'projectsPath'>,
): readonly string[] {
  const parts = pathParts(folderPath);
  const former = homeOf(id, stateRoot) ?? [];
  const wasAtHome = former.length > 0 && former.every((part, i) => parts[i] === part);
  return [
    ...(endsWith(parts, ['quenda-workspace', 'projects', id]) ? [join(projectsPath, id)] : []),
    ...(wasAtHome ? [join(home, ...parts.slice(former.length))] : []),
  ];
}

const lastChange = async (record: string): Promise<string> => {
  const stored = await readJsonFile(record);
  return isRecord(stored) ? rawTextOf(stored.updatedAt) : '';
};

const writtenAt = (file: string): Promise<number> =>
  stat(file).then(
    ({ mtimeMs }) => mtimeMs,
    () => 0,
  );

/**
 * Whether the author went on with a work in the former home, but from this one: its record there is
 * newer than the copy here, and newer than the list of works there, which the workbench of that home
 * writes after every record.
 */
async function wasUsedFromHere(former: string, copy: string): Promise<boolean> {
  const record = join(former, 'project.json');
  if ((await lastChange(record)) <= (await lastChange(join(copy, 'project.json')))) return false;
  const index = join(dirname(dirname(former)), 'projects.json');
  return (await writtenAt(record)) > (await writtenAt(index));
}

/**
 * Says where works lie whose entries came along with a copy of another home, from another computer or
 * another user's name: in today's home, wherever that holds the copy. A work that is settled bears the
 * name of this home, and is never asked for again.
 */
export function createSettler(today: Home) {
  const reachable = new Map<string, Promise<boolean>>();
  /** Its disk may be silent, and all works of one home lie on one disk. */
  const isThere = (folder: string): Promise<boolean> => {
    const answer = reachable.get(folder) ?? isReachable(folder);
    reachable.set(folder, answer);
    return answer;
  };

  return async function settle(
    id: string,
    places: Places,
  ): Promise<Partial<Places & Pick<Home, 'home'>>> {
    const { home } = today;
    const stateRoot = today.usualStateRoot(id);
    if (places.stateRoot === stateRoot || !homeOf(id, places.stateRoot)) return {};
    if (!(await fileExists(join(stateRoot, 'project.json')))) return {};
    const hasFormerHome = await isThere(dirname(places.stateRoot));
    if (hasFormerHome && (await wasUsedFromHere(places.stateRoot, stateRoot))) return { home };
    for (const folderPath of copiesOf(id, places, today)) {
      if (await fileExists(folderPath)) return { folderPath, stateRoot, home };
    }
    return { stateRoot, home };
  };
}
