import { actName, isCounted } from '../../../lib/archive/plotVolumes';
import { placeKey, thingsIn } from '../../../lib/archive/told';
import type { PlotAct, ProjectArchive, ProjectDomain, Told } from '../../../shared/records/archive';

/** Finds what one of these tells of, by its name or by its text. */
function findTold(acts: readonly Told[]) {
  const names = new Set(acts.map(({ name }) => name));
  const said = new Set(acts.flatMap(({ trait = [] }) => trait));
  return ({ name, trait = '' }: Told) => names.has(name) || said.has(trait) || said.has(name);
}

const actIn = (part: PlotAct): Told => ({ key: part.id, name: actName(part), trait: part.note });

/**
 * The documents with the acts that stand in the outlines of volumes: those of which the agent has told, and once it has
 * told of them all, also those that come there with a number.
 */
export function withOutlinedActs(
  documents: ProjectArchive,
  { archive, told }: ProjectDomain,
): ProjectArchive {
  const { plot } = documents;
  const before = told?.acts ?? [];
  const keys = new Set(before.map(({ key }) => key));
  const rows = thingsIn(archive).acts;
  if (!plot?.volumes || before.length + rows.length === 0) return documents;
  const isKnown = findTold([...before, ...rows]);
  const isOutlined = findTold(plot.volumes.flatMap(({ outline = [] }) => outline.map(actIn)));
  const isWhole = rows.every((row) => keys.has(row.key) || isOutlined(row));
  // A line may count anything, but not beside one that tells of an act.
  const places = new Set([...before, ...rows].map(({ source }) => placeKey(source)));
  const isNew = (part: PlotAct) =>
    isWhole &&
    isCounted(part) &&
    (part.source?.heading === part.title || places.has(placeKey(part.source)));
  const volumes = plot.volumes.map((volume) => {
    const { id, outline = [], acts = [] } = volume;
    if (acts.length > 0) return volume;
    // A line may be the text of an act that has a heading, or speak of it.
    const texts = new Set(outline.map(({ note }) => note));
    const parts = outline.filter(
      (part) => isNew(part) || (isKnown(actIn(part)) && !texts.has(part.title)),
    );
    const named = new Map(parts.map((part) => [actName(part), part]));
    const all = Array.from(named.values(), (part, at) => ({ ...part, id: `${id}-act${at + 1}` }));
    return all.length > 0 ? { ...volume, acts: all } : volume;
  });
  return { ...documents, plot: { ...plot, volumes } };
}
