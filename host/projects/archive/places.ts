import { actName } from '../../../lib/archive/plotVolumes';
import { readTitle } from '../../../lib/archive/ruleParts';
import { placeKey } from '../../../lib/archive/told';
import type { ArchiveSource, Told } from '../../../shared/records/archive';
import { type Listed, type Place, placesOf, placesSaying, placesWith } from './listed';
import type { Met } from './meet';
import type { List, Row } from './rows';

/**
 * Takes a row of which only the agent tells along with its heading: to where the documents tell now what they told
 * there, else to the only place that has this heading, or that says most of what the row says.
 */
export function followPlaces(
  { roles, rules, volumes }: Readonly<Record<List, readonly Met[]>>,
  listed: Listed,
) {
  const places = new Map(
    [...roles, ...rules, ...volumes].map(({ thing, former }) => [
      placeKey(former?.source),
      thing.source,
    ]),
  );
  const placeNow = (before: ArchiveSource, thing: Told): ArchiveSource | undefined => {
    const headings = placesWith(before.heading, listed).filter((place) => place.isHeading);
    const named = placesOf({ ...thing, source: { ...before, heading: thing.name } }, listed);
    const isThere = ({ source }: Place) => source.file === before.file;
    if (headings.some(isThere)) return before;
    const telling = [headings, named, placesSaying(thing, listed)];
    const [place] = telling.find(({ length }) => length === 1) ?? [];
    return place?.source;
  };
  const follow = <T extends { readonly source?: ArchiveSource }>(
    row: T,
    name: string,
    trait = '',
  ): T => {
    const { source: before } = row;
    const source =
      before && (places.get(placeKey(before)) ?? placeNow(before, { key: name, name, trait }));
    return source ? { ...row, source } : row;
  };
  return (row: Row): Row => {
    const { docs, subrules, note, title } = row;
    const name = row.within === undefined ? readTitle(row.key).title : actName(row);
    return {
      ...follow(row, name, note ?? title),
      ...(subrules && { subrules: subrules.map((part) => follow(part, part.title, part.note)) }),
      // A table that names the volume is no document of its own.
      ...(docs && {
        docs: docs.map((doc) => {
          const { heading = '' } = doc.source ?? {};
          const now = follow(doc, heading);
          return now.source?.heading === heading ? now : doc;
        }),
      }),
    };
  };
}
