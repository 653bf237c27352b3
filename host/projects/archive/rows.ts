import { inOrderOfNumbers } from '../../../lib/archive/plotVolumes';
import { inPlainList, withPartsBelow } from '../../../lib/archive/ruleParts';
import { actsIn } from '../../../lib/archive/told';
import { groupBy } from '../../../shared/groupBy';
import type {
  ArchiveRole,
  PlotAct,
  PlotVolume,
  ProjectArchive,
  ToldThings,
  WorldRule,
} from '../../../shared/records/archive';

/** A person, a rule or a part of one, a volume or an act, each by itself. */
export type Row = Partial<ArchiveRole & WorldRule & PlotVolume & PlotAct> & {
  /** By what the archive finds it. */
  readonly key: string;
  /** The volume of an act. */
  readonly within?: string;
};

export type List = keyof ToldThings;

export function rowsIn({
  characters,
  settings,
  plot,
}: ProjectArchive): Readonly<Record<List, readonly Row[]>> {
  // One that only the agent tells of may have no id.
  const volumes = (plot?.volumes ?? []).map((row) => ({ ...row, key: row.id ?? row.title ?? '' }));
  return {
    roles: (characters?.roles ?? []).map((row) => ({ ...row, key: row.name })),
    rules: inPlainList(settings?.rules).map((row) => ({ ...row, key: row.title })),
    volumes: volumes.map(({ acts: _, ...row }) => row),
    acts: actsIn(plot?.volumes ?? []).map(({ act, within, key }) => ({ ...act, within, key })),
  };
}

/** The archive with these rows in the places of its own. */
export function withRows(
  archive: ProjectArchive,
  rows: Readonly<Record<List, readonly Row[]>>,
): ProjectArchive {
  const { characters, settings, plot } = archive;
  const roles = rows.roles.map(({ key, ...row }) => ({ ...row, name: key }));
  const rules = rows.rules.map(({ key, ...row }) => ({ ...row, title: key }));
  const acts = groupBy(rows.acts, ({ within }) => within);
  const volumes = rows.volumes.map(({ key, ...row }) => {
    const own = acts.get(key)?.map(({ key: _, within: __, ...act }) => act);
    return { ...row, ...(own && { acts: own }) } as PlotVolume;
  });
  return {
    ...archive,
    ...((characters?.roles ?? roles[0]) && { characters: { ...characters, roles } }),
    ...((settings?.rules ?? rules[0]) && {
      settings: { ...settings, rules: withPartsBelow(rules) },
    }),
    ...((plot?.volumes ?? volumes[0]) && { plot: { ...plot, volumes: inOrderOfNumbers(volumes) } }),
  };
}

/** Where the documents tell of a row. */
export const sourcesOf = ({ source, docs = [] }: Row) =>
  [source, ...docs.map((doc) => doc.source)].filter((place) => place !== undefined);
