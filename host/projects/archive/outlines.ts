import { actName, isCounted, volumeNumber } from '../../../lib/archive/plotVolumes';
import { placeKey, thingsIn } from '../../../lib/archive/told';
import type {
  PlotAct,
  PlotVolume,
  ProjectArchive,
  ProjectDomain,
  Told,
} from '../../../shared/records/archive';

/** Finds what one of these tells of, by its name or by its text. */
function findTold(acts: readonly Told[]) {
  const names = new Set(acts.map(({ name }) => name));
  const said = new Set(acts.flatMap(({ trait = [] }) => trait));
  return ({ name, trait = '' }: Told) => names.has(name) || said.has(trait) || said.has(name);
}

const actIn = (part: PlotAct): Told => ({ key: part.id, name: actName(part), trait: part.note });

const isNumbered = ({ title }: Partial<PlotVolume>) => volumeNumber(title) !== undefined;

/** Whether an outline lists volumes while the archive has some: it is none of them, and their acts are not its own. */
const isList = (volume: PlotVolume, known: readonly PlotVolume[] = []): boolean =>
  !isNumbered(volume) && known.some(isNumbered) && (volume.outline ?? []).some(isNumbered);

/**
 * The documents with the acts that stand in the outlines of volumes: those of which the agent has told, and those that
 * have a number.
 */
export function withOutlinedActs(
  documents: ProjectArchive,
  { archive, told }: ProjectDomain,
): ProjectArchive {
  const { volumes = [] } = documents.plot ?? {};
  const withVolumes = (read: readonly PlotVolume[]): ProjectArchive => ({
    ...documents,
    plot: { ...documents.plot, volumes: read },
  });
  const [outline, ...others] = volumes;
  const isAlone = outline && others.length === 0;
  if (isAlone && isList(outline, archive.plot?.volumes)) return withVolumes([]);
  const before = told?.acts ?? [];
  const rows = thingsIn(archive).acts;
  if (before.length + rows.length === 0) return documents;

  const isKnown = findTold([...before, ...rows]);
  // A line may count anything, but not beside one that tells of an act.
  const places = new Set([...before, ...rows].map(({ source }) => placeKey(source)));
  const isNew = (part: PlotAct) =>
    isCounted(part) && (part.source?.heading === part.title || places.has(placeKey(part.source)));
  const read = volumes.map((volume) => {
    const { id, outline = [], acts = [] } = volume;
    if (acts.length > 0 || isList(volume, archive.plot?.volumes)) return volume;
    // A line may be the text of an act that has a heading, or speak of it.
    const texts = new Set(outline.map(({ note }) => note));
    const isAct = (part: PlotAct) =>
      isNew(part) || (isKnown(actIn(part)) && !texts.has(part.title));
    const named = new Map(outline.filter(isAct).map((part) => [actName(part), part]));
    const all = Array.from(named.values(), (part, at) => ({ ...part, id: `${id}-act${at + 1}` }));
    return all.length > 0 ? { ...volume, acts: all } : volume;
  });
  return withVolumes(read);
}
