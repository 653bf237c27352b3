import { actName, isCounted } from '../../../lib/archive/plotVolumes';
import { knowAgain, placeKey, thingsIn } from '../../../lib/archive/told';
import { groupBy } from '../../../shared/groupBy';
import type { PlotAct, ProjectDomain } from '../../../shared/records/archive';
import type { Skeleton } from './skeleton';

const isHeading = ({ title, source }: PlotAct) => source?.heading === title;

/**
 * The documents with the acts that stand in the outlines of volumes: those of which the agent has told, and once it has
 * told of them all, also those that come there with a number.
 */
export function withOutlinedActs(skeleton: Skeleton, { archive, told }: ProjectDomain): Skeleton {
  const { domain } = skeleton;
  const { plot } = domain.archive;
  const before = told?.acts ?? [];
  const keys = new Set(before.map(({ key }) => key));
  const present = thingsIn(archive).acts;
  const rows = present.filter(({ key }) => !keys.has(key));
  const known = [...before, ...rows];
  if (!plot?.volumes || known.length === 0) return skeleton;
  const documented = new Set(knowAgain(thingsIn(domain.archive).acts, known).values());
  const left = known.filter((act) => !documented.has(act));
  const names = new Set([...left, ...present].map(({ name }) => name));
  const said = new Set(left.flatMap(({ trait = [] }) => trait));
  const places = new Set(left.map(({ source }) => placeKey(source)));

  // A line only speaks of an act that has a heading. Others with a number are acts where one of them is.
  const all = plot.volumes.flatMap(({ outline = [] }) => outline);
  const titled = new Set(all.filter(isHeading).map(actName));
  const isLine = (part: PlotAct) =>
    !titled.has(actName(part)) &&
    (names.has(actName(part)) ||
      said.has(part.note ?? '') ||
      (isCounted(part) && places.has(placeKey(part.source))));
  // What stands over a list of acts is none itself.
  const lists = new Set(
    all.filter((part) => !isHeading(part) && isLine(part)).map(({ source }) => placeKey(source)),
  );
  const isAct = (part: PlotAct) =>
    isHeading(part) ? !lists.has(placeKey(part.source)) : isLine(part);
  const outlined = plot.volumes.map(({ id, outline = [] }) => {
    const parts = outline.filter(isAct);
    return { id, acts: [...groupBy(parts, actName).values()].flatMap(([first]) => first ?? []) };
  });
  const parts = thingsIn({ plot: { volumes: outlined } }).acts;
  const toldAgain = knowAgain(parts, left);
  const again = new Set(toldAgain.values());
  // The agent may have told of an act anew, as the outline does.
  const lost = new Set(left.filter((act) => !again.has(act)).map(({ key }) => key));
  const toldAnew = knowAgain(
    parts.filter((part) => !toldAgain.has(part)),
    present.filter(({ key }) => keys.has(key) && lost.has(key)),
  );
  const met = new Map([...toldAgain, ...toldAnew]);
  if (met.size === 0) return skeleton;
  const found = new Set([...met.keys()].map(({ key }) => key));
  const isWhole = rows.every((row) => documented.has(row) || again.has(row));
  const volumes = plot.volumes.map((volume, at) => {
    const { id, acts: own = [] } = volume;
    const isNew = (part: PlotAct) => isWhole && own.length === 0 && isCounted(part);
    const parts = outlined[at]?.acts.filter((part) => found.has(part.id) || isNew(part)) ?? [];
    const acts = [...own, ...parts].map((act, index) => ({ ...act, id: `${id}-act${index + 1}` }));
    return acts.length > 0 ? { ...volume, acts } : volume;
  });
  const read = { ...domain.archive, plot: { ...plot, volumes } };
  return { ...skeleton, domain: { ...domain, archive: read } };
}
