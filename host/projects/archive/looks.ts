import { followFiles, newNumbers } from '../../../lib/archive/chapters';
import { inOrderOfNumbers, volumeNumber } from '../../../lib/archive/plotVolumes';
import { inPlainList, readTitle, withPartsBelow } from '../../../lib/archive/ruleParts';
import { inEachList, placeKey, rememberGone, thingsIn } from '../../../lib/archive/told';
import { letOthersIn } from '../../../shared/breathe';
import { groupBy } from '../../../shared/groupBy';
import type {
  ArchiveRole,
  ArchiveSource,
  PlotAct,
  PlotVolume,
  ProjectArchive,
  ProjectDomain,
  Told,
  ToldThings,
  WorldRule,
} from '../../../shared/records/archive';
import { followNamesAndPlaces } from './follow';
import { isListed, type Place, placesSaying, placesWith } from './listed';
import { asArchived, meetDocuments } from './meet';
import { insertRows, mergeSkeleton, withCharacterVisuals } from './merge';
import { withTold } from './olderArchive';
import { withOutlinedActs } from './outlines';
import type { ChapterScan, Skeleton } from './skeleton';

// Every look at the documents takes the same steps: it adds what is new in them, lets the agent report, and
// follows what has another name or place now. The author's own look then arranges the rows as they do, and drops
// what they told of once and no longer do. What only the agent tells of is its own to drop. So of this
//
//   the documents told   they tell now   the archive has        a look leaves          the author's own look
//   沈砚, 守桥人          沈雪, 守桥人     沈砚, who is loyal     沈雪, who is loyal     沈雪, who is loyal
//   老赵                  -               老赵                   老赵                   -
//   老孙                  - (in a list)   老孙                   老孙                   老孙
//   薇拉                  薇拉            - (dropped there)      -                      薇拉
//   -                     阿福            -                      阿福                   阿福
//   -                     -               河神                   河神                   河神
//   术语表                术语表          灰潮 and 星门 of it    灰潮 and 星门          灰潮 and 星门

/** The chapters are those of the files, whatever anybody reports. */
export function withChapters(
  archive: ProjectArchive,
  { manuscript, isComplete }: ChapterScan,
): ProjectArchive {
  if (!manuscript) return archive;
  return { ...archive, manuscript: followFiles(manuscript, archive.manuscript, isComplete) };
}

const chaptersOf = ({ domain, isComplete }: Skeleton): ChapterScan => ({
  manuscript: domain.archive.manuscript,
  isComplete,
});

/** What the documents tell, under the names and ids by which the archive knows it. */
function readAsStored(
  { domain, listed }: Skeleton,
  stored: ProjectDomain,
  met = meetDocuments(stored, domain.archive, listed),
): ProjectArchive {
  const { profile, manuscript: _, ...pages } = domain.archive;
  // No document tells the title and genre of a short drama, so what the agent found out stands.
  const known = domain.template === 'short-drama' && stored.archive.profile;
  return {
    ...(profile && { profile: { ...profile, ...known } }),
    ...asArchived(pages, met, stored.archive.characters?.roles),
  };
}

/** A list with what is new in the documents. What these told of before, the agent has dropped or put elsewhere. */
function withNewRows<T extends { readonly id: string }>(
  rows: readonly T[],
  read: readonly T[],
  before: readonly Told[] = [],
): readonly T[] {
  const known = new Map(rows.map((row) => [row.id, row]));
  const met = new Map(before.map((thing) => [thing.key, thing]));
  const present = read
    .filter(({ id }) => known.has(id) || !met.has(id) || met.get(id)?.dropped)
    .map((row) => ({ ...row, ...met.get(row.id)?.dropped }));
  return insertRows(rows, present, ({ id }) => known.get(id));
}

/** Adds the volumes and acts that are new in the documents. */
function withNewVolumes(
  { archive, told }: ProjectDomain,
  read: readonly PlotVolume[] = [],
): ProjectArchive {
  const before = [...thingsIn(archive).acts, ...(told?.acts ?? [])];
  const rows = new Map(archive.plot?.volumes?.map((volume) => [volume.id, volume]));
  const grown = read.map((volume) => {
    const row = rows.get(volume.id);
    const acts = withNewRows(row?.acts ?? [], volume.acts ?? [], before);
    const whole = { ...(row ?? volume), ...(volume.acts && { acts }) };
    if (row) rows.set(volume.id, whole);
    return whole;
  });
  const volumes = withNewRows([...rows.values()], grown, told?.volumes);
  return volumes.length > 0 ? { ...archive, plot: { ...archive.plot, volumes } } : archive;
}

/**
 * Foreshadowing names its chapters by number: "第 3 章 埋设" is in the fourth once another one stands before it.
 * This comes before the reports of a round, which know the new numbers.
 */
function withNewNumbers(
  archive: ProjectArchive,
  { manuscript, isComplete }: ChapterScan,
): ProjectArchive {
  const { plot } = archive;
  if (!manuscript || !isComplete || !(plot?.lines || plot?.foreshadows)) return archive;
  const numbers = newNumbers(manuscript, archive.manuscript);
  if (numbers.size === 0) return archive;
  const follow = (member: string, value: unknown) =>
    /^(?:in|out)Chapter$/.test(member) && typeof value === 'string'
      ? value.replace(/(?<=第\s*)[0-9]+(?=\s*章)/g, (number) =>
          String(numbers.get(Number(number)) ?? number),
        )
      : value;
  return { ...archive, plot: JSON.parse(JSON.stringify(plot), follow) };
}

/** The stored archive with what it lacks and the documents tell: what a round reports may speak of it. */
export function extendFromSkeleton(
  before: ProjectDomain | null,
  skeleton: Skeleton,
): ProjectDomain {
  const stored = withTold(before ?? { ...skeleton.domain, archive: {} }, skeleton.domain.archive);
  const read = readAsStored(withOutlinedActs(skeleton, stored), stored);
  const archive = mergeSkeleton(stored.archive, read, { fillEmpty: false });
  const grown = withNewVolumes({ ...stored, archive }, read.plot?.volumes);
  const chapters = chaptersOf(skeleton);
  const { schemaVersion, template, updatedAt, stale, binding } = skeleton.domain;
  return {
    ...skeleton.domain,
    ...stored,
    ...{ schemaVersion, template, updatedAt, stale },
    archive: withChapters(withNewNumbers(grown, chapters), chapters),
    binding: skeleton.isComplete ? binding : stored.binding,
  };
}

/** The people of the graph are those of the list, once there is one. */
const withDrawnPeople = (archive: ProjectArchive): ProjectArchive =>
  archive.characters?.graph ? withCharacterVisuals(archive) : archive;

/** The last step of every look: what has changed in the documents changes in the archive, and all else stays. */
function followDocuments(domain: ProjectDomain, skeleton: Skeleton, hasReported = false) {
  if (!skeleton.isComplete) return domain;
  const followed = followNamesAndPlaces(domain, withOutlinedActs(skeleton, domain), hasReported);
  return { ...followed, archive: withDrawnPeople(followed.archive) };
}

/** The end of a round that has reported: what it says of chapters changes nothing about which there are. */
export const settleReports = (domain: ProjectDomain, skeleton: Skeleton): ProjectDomain =>
  followDocuments(
    { ...domain, archive: withChapters(domain.archive, chaptersOf(skeleton)) },
    skeleton,
    true,
  );

/** A look while no agent reports. */
export async function lookAtDocuments(
  stored: ProjectDomain | null,
  skeleton: Skeleton,
): Promise<ProjectDomain> {
  const extended = extendFromSkeleton(stored, skeleton);
  await letOthersIn();
  return followDocuments(extended, skeleton);
}

type Row = Partial<PlotVolume & PlotAct & ArchiveRole & WorldRule>;

/** By what the archive finds a row. */
const keyOf = ({ id, name, title }: Row) => id ?? name ?? title;

const belowOf = ({ title = '' }: Row) => readTitle(title).below;

const sourcesOf = ({ source, docs = [] }: Row) =>
  [source, ...docs.map((doc) => doc.source)].filter((place) => place !== undefined);

/**
 * The archive in the order of the documents, with what it knows about each of their rows. A row of theirs that
 * they no longer name goes, unless that may only be because they could not all be read. Nor is anybody gone who has
 * moved into a list, a table or a note that feeds no page.
 */
export function arrangeAsDocuments(stored: ProjectDomain, documents: Skeleton): ProjectDomain {
  if (!documents.isComplete) return stored;
  const skeleton = withOutlinedActs(documents, stored);
  const { told } = stored;
  const { settings, characters, plot } = stored.archive;
  const dropped = new Map<Told, Told['dropped']>();
  const met = meetDocuments(stored, skeleton.domain.archive, skeleton.listed);
  const {
    settings: world,
    characters: people,
    plot: outline,
    ...others
  } = readAsStored(skeleton, stored, met);
  const ownRules = inPlainList(settings?.rules);
  const titles = new Set(ownRules.map(({ title }) => title));
  // Of some rules the agent has put the parts elsewhere.
  const scattered = new Set(
    met.rules.flatMap(({ thing, key }) => (thing.below && titles.has(key) ? [thing.below] : [])),
  );

  // Agents regroup rules all the time: one that the documents have below another stands there already.
  const withParts = new Set(ownRules.map(belowOf));
  const isBelow = ({ title = '' }: Row) =>
    !withParts.has(title) &&
    met.rules.some(({ key }) => titles.has(key) && readTitle(key).title === title && key !== title);

  /** The documents' rows, and behind them those that are not gone: no document can say so of what only the agent tells. */
  const arrange = <T extends Row>(
    list: keyof ToldThings,
    read: readonly T[],
    rows: readonly T[] = [],
  ): readonly T[] => {
    const gone = told?.[list].filter(({ source }) => !source) ?? [];
    const isGone = (row: Row) => {
      const one = gone.find(({ key }) => key === keyOf(row));
      const [source] = sourcesOf(row);
      // An outline of the whole work has its title also when it tells of nothing but the volumes, and so has a team when
      // a table below tells of its people.
      const places = placesWith((one?.stood ?? source)?.heading ?? '', skeleton.listed);
      const isThere = (place: Place) => place.source.file === (one?.stood ?? source)?.file;
      const isTitle =
        list === 'volumes'
          ? volumeNumber(row.title) === undefined && places.every(isThere)
          : list === 'roles' &&
            places.some((place) => place.as === 'heading' && isThere(place)) &&
            read.some((other) => other.source?.file === one?.stood?.file);
      // A table tells what the agent has read in it, and not what stood in a document of one's own.
      const facts = [row.name && row.title, row.motivation, one?.facts ?? one?.trait].join('\n');
      if (!one || (!isTitle && isListed({ ...one, facts, source }, skeleton.listed))) return false;
      // A rule stays with the text of its sections. What is told of a person may be told of the next one too.
      const isOfRow = ({ key, below }: Told) => key === keyOf(row) || below === one.name;
      if (
        list === 'rules' &&
        gone.some((thing) => isOfRow(thing) && placesSaying(thing, skeleton.listed).length > 0)
      )
        return false;
      const rule = list === 'rules' && settings?.rules?.find(({ title }) => title === row.title);
      const { acts = [], ...itself } = row;
      dropped.set(one, rule || itself);
      for (const thing of told?.acts ?? []) {
        const act = acts.find(({ id }) => id === thing.key);
        if (act) dropped.set(thing, act);
      }
      return true;
    };
    const documented = new Set(read.map(keyOf));
    const own = rows.filter(
      (row) => !documented.has(keyOf(row)) && !isGone(row) && !(list === 'rules' && isBelow(row)),
    );
    const known = new Set(rows.map(keyOf));
    // What the agent has put others in place of, such as the terms or the people of a list, is there already. They may
    // stand anywhere in a document that tells of this alone.
    const files = groupBy(
      read.filter((row) => belowOf(row) === undefined),
      (row) => sourcesOf(row)[0]?.file,
    );
    const placeOf = (place: ArchiveSource) =>
      files.get(place.file)?.length === 1 ? place.file : placeKey(place);
    const taken = new Set(own.flatMap(sourcesOf).map(placeOf));
    // Where the agent has parts of its own in a rule, it has chosen which of the others stand beside them.
    const chosen = new Set(own.flatMap((row) => belowOf(row) ?? []));
    const isReplaced = (row: Row) =>
      sourcesOf(row).some((place) => taken.has(placeOf(place))) ||
      (list === 'rules' && scattered.has(row.title ?? '')) ||
      chosen.has(belowOf(row) ?? '');
    const kept = read.filter((row) => known.has(keyOf(row)) || !isReplaced(row));
    if (list === 'acts') {
      const places = new Map(kept.map((row) => [keyOf(row), row]));
      const standing = rows.filter((row) => places.has(keyOf(row)) || own.includes(row));
      return insertRows(kept, standing, (row) => places.get(keyOf(row)));
    }
    const isMixed = (row: T) => chosen.has(belowOf(row) ?? '');
    const others = new Map([...own, ...kept.filter(isMixed)].map((row) => [keyOf(row), row]));
    return [
      ...kept.filter((row) => !isMixed(row)),
      ...rows.flatMap((row) => others.get(keyOf(row)) ?? []),
    ];
  };
  const known = new Map(plot?.volumes?.map((volume) => [volume.id, volume]));
  const volumes = outline?.volumes?.flatMap((volume) => {
    const row = known.get(volume.id);
    // An outline of the whole work stands for its volumes only until the agent has read them in it.
    if (known.size > 0 && !row && volumeNumber(volume.title) === undefined) return [];
    // They have followed the documents already, and may say more.
    const own = new Map(row?.acts?.map((act) => [act.id, act]));
    const acts = arrange('acts', volume.acts ?? [], row?.acts).map((act) => own.get(act.id) ?? act);
    return [{ ...volume, ...(acts.length > 0 && { acts }) }];
  });
  const arranged: ProjectArchive = {
    ...others,
    ...(world?.rules && {
      settings: { rules: arrange('rules', inPlainList(world.rules), ownRules) },
    }),
    ...(people?.roles && {
      characters: { roles: arrange('roles', people.roles, characters?.roles) },
    }),
    ...(volumes && {
      plot: { volumes: inOrderOfNumbers(arrange('volumes', volumes, plot?.volumes)) },
    }),
  };
  // Part by part, so that a rule does not get back those that it no longer has.
  const plain = {
    ...stored.archive,
    ...(settings && { settings: { ...settings, rules: ownRules } }),
  };
  const merged = mergeSkeleton(arranged, plain, { fillEmpty: false });
  const archive: ProjectArchive = {
    ...merged,
    ...(merged.settings?.rules && {
      settings: { ...merged.settings, rules: withPartsBelow(merged.settings.rules) },
    }),
  };
  const remember = (thing: Told): Told =>
    dropped.has(thing) ? { ...thing, dropped: dropped.get(thing) } : thing;
  const remembered = told && inEachList((list) => told[list].map(remember));
  return {
    ...stored,
    archive: withDrawnPeople(archive),
    ...(remembered && { told: rememberGone(remembered, remembered, archive) }),
  };
}
