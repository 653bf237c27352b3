import { stripFileExtension } from '../../../lib/manuscript';
import {
  episodeIdsFromCell,
  episodeLabel,
  episodesOfFile,
  filesByEpisode,
  type MarkdownTable,
  parseMarkdownTables,
} from '../../../lib/script';
import {
  applyDramaRolePaths,
  type DramaFile,
  type DramaRolePaths,
  isStoryline,
} from '../../../shared/dramaRoles';
import type { ProjectFileEntry } from '../../../shared/records/file';
import { simplified } from '../../../shared/simplified';
import { inNameOrder, newestFirst } from '../../../shared/sorting';
import { plainTitle } from '../../reading/document/documentText';

/** The files of a short drama that its episodes are made of, those changed last at the end. */
export interface DramaFileGroups {
  readonly scripts: readonly DramaFile[];
  readonly shots: readonly DramaFile[];
  readonly reviews: readonly DramaFile[];
  /** By their names, the storylines behind the plans. */
  readonly beats: readonly DramaFile[];
}

export interface DramaEpisode {
  /** EP001, or the path of a script where no script names its episode. */
  readonly id: string;
  readonly label: string;
  readonly script?: DramaFile;
  readonly shots?: DramaFile;
  readonly review?: DramaFile;
}

/** What is planned for one episode: a row of the author's table, with its headers. */
export interface EpisodeBeatRow {
  readonly id: string;
  readonly label: string;
  readonly headers: readonly string[];
  readonly cells: readonly string[];
  /** The column that names the episode; -1 without one. */
  readonly idIndex: number;
  /** The document that it stands in. */
  readonly path: string;
}

export interface EpisodeOutlineEntry {
  readonly id: string;
  readonly label: string;
  readonly beat?: EpisodeBeatRow;
  readonly production?: DramaEpisode;
}

export function groupDramaFiles(
  entries: readonly ProjectFileEntry[],
  roles: DramaRolePaths | undefined,
): DramaFileGroups {
  const files = entries.filter(({ kind }) => kind === 'file');
  const { script, shots, review, beats } = applyDramaRolePaths(files, roles);
  const storylines = beats.filter(({ name }) => isStoryline(name));
  const plans = beats.filter(({ name }) => !isStoryline(name));
  const changedAt = new Map(files.map(({ path, updatedAt }) => [path, updatedAt]));
  const latestLast = (group: readonly DramaFile[]) =>
    group.toSorted((a, b) => newestFirst(changedAt.get(b.path), changedAt.get(a.path)));
  return {
    scripts: latestLast(script),
    shots: latestLast(shots),
    reviews: latestLast(review),
    beats: [...plans, ...storylines],
  };
}

const inEpisodeOrder = <T extends { readonly id: string }>(episodes: Iterable<T>): readonly T[] =>
  inNameOrder([...episodes], ({ id }) => id);

/** Joins the files of each episode by the numbers in their names. */
export function findEpisodes({
  scripts,
  shots,
  reviews,
}: DramaFileGroups): readonly DramaEpisode[] {
  const episodes = new Map<string, DramaEpisode>();
  for (const [role, files] of Object.entries({ script: scripts, shots, review: reviews })) {
    for (const [id, file] of filesByEpisode(files)) {
      episodes.set(id, { label: episodeLabel(id), ...episodes.get(id), id, [role]: file });
    }
  }
  // Lists of shots are numbered, also where their scripts are not: these would be nowhere.
  const isNumbered = scripts.some(({ path }) => episodesOfFile(path).length > 0);
  const named = (isNumbered ? [] : scripts).map((script) => ({
    id: script.path,
    label: stripFileExtension(script.name),
    script,
  }));
  return inEpisodeOrder([...episodes.values(), ...named]);
}

const EPISODE_HEADER = /(^集|集号|集数|episode|^ep)/i;

/** The column by which a table names its episodes, or at least the one that is headed so. */
function episodeColumn({ headers, rows }: MarkdownTable): number {
  const headed = headers.flatMap((header, index) =>
    EPISODE_HEADER.test(simplified(header.trim())) ? [index] : [],
  );
  const naming = headed.find((index) =>
    rows.some((cells) => episodeIdsFromCell(cells[index] ?? '').length > 0),
  );
  return naming ?? headed[0] ?? -1;
}

type PlannedRow = Omit<EpisodeBeatRow, 'id' | 'label'>;

const idsOf = ({ cells, idIndex }: PlannedRow) => episodeIdsFromCell(cells[idIndex] ?? '');
const namesEpisodes = (row: PlannedRow) => idsOf(row).length > 0;

/** A document that may hold the plan. */
export interface PlanDocument {
  readonly path: string;
  readonly text: string;
}

const tablesIn = ({ path, text }: PlanDocument): readonly (readonly PlannedRow[])[] =>
  parseMarkdownTables(text).map((table) => {
    const idIndex = episodeColumn(table);
    return table.rows.map((cells) => ({ cells, headers: table.headers, idIndex, path }));
  });

const headOf = ([row]: readonly PlannedRow[]) => row?.headers.join('|');

/**
 * The rows of the first document whose tables name episodes. Some authors begin a new table with each part
 * of the drama, or a new document: one with the same headers adds the episodes that are still missing.
 */
function plannedRows(documents: readonly PlanDocument[]): readonly PlannedRow[] {
  const plans = documents
    .map((document) => tablesIn(document).filter((rows) => rows.some(namesEpisodes)))
    .filter((tables) => tables.length > 0);
  const [plan, ...others] = plans;
  if (!plan) return documents.slice(0, 1).flatMap((document) => tablesIn(document)[0] ?? []);
  const heads = plan.map(headOf);
  const rows = plan.flat();
  for (const further of others.flat().filter((table) => heads.includes(headOf(table)))) {
    const known = new Set(rows.flatMap(idsOf));
    rows.push(...further.filter((row) => idsOf(row).some((id) => !known.has(id))));
  }
  return rows;
}

/**
 * What is planned. A row for a stage, such as 1-10, belongs to each of its episodes, and one that names none
 * to the episode at its place, unless that has its own.
 */
export function readBeats(
  documents: readonly PlanDocument[],
  episodes: readonly DramaEpisode[],
): readonly EpisodeBeatRow[] {
  const rows = plannedRows(documents);
  const named = new Set(rows.flatMap(idsOf));
  const withOwnRow = new Set(rows.map(idsOf).flatMap((ids) => (ids.length === 1 ? ids : [])));
  return rows.flatMap((row, index) => {
    const ids = idsOf(row);
    if (ids.length > 0) {
      return ids
        .filter((id) => ids.length === 1 || !withOwnRow.has(id))
        .map((id) => ({ id, label: episodeLabel(id), ...row }));
    }
    const atPlace = episodes[index]?.id;
    const id = atPlace && !named.has(atPlace) ? atPlace : `row-${index}`;
    const cell = plainTitle(row.cells[row.idIndex] ?? '');
    const label = id.startsWith('EP') ? episodeLabel(id) : cell || `第 ${index + 1} 集`;
    return { id, label, ...row };
  });
}

/** What is planned and what is made, side by side, episode by episode. */
export function outlineEpisodes(
  beats: readonly EpisodeBeatRow[],
  episodes: readonly DramaEpisode[],
): readonly EpisodeOutlineEntry[] {
  const entries = new Map<string, EpisodeOutlineEntry>();
  // Of several tables the first is the plan, and those that follow may sum it up.
  for (const beat of beats) {
    const before = entries.get(beat.id)?.beat;
    if (before && before.headers !== beat.headers) continue;
    entries.set(beat.id, { id: beat.id, label: beat.label, beat });
  }
  for (const production of episodes) {
    const { id, label } = production;
    entries.set(id, { id, label, ...entries.get(id), production });
  }
  return inEpisodeOrder(entries.values());
}

function beatField(beat: EpisodeBeatRow | undefined, header: RegExp): string | undefined {
  const index = beat?.headers.findIndex((text) => header.test(simplified(text))) ?? -1;
  return plainTitle(beat?.cells[index] ?? '') || undefined;
}

export const beatSummary = (beat: EpisodeBeatRow | undefined) =>
  beatField(beat, /冲突|一句话|概要|简介|卡点/);

/** The name that the author has given an episode, behind its number. */
export function titleOf({ label, beat }: EpisodeOutlineEntry): string {
  const title = beatField(beat, /标题|集名|名称/);
  return title && title !== label ? `${label} · ${title}` : label;
}

/** The rest of the row, under its headers. */
export const beatFacts = ({ headers, cells, idIndex }: EpisodeBeatRow) =>
  headers.flatMap((header, index) =>
    index === idIndex ? [] : [[header, cells[index]?.trim()] as const],
  );
