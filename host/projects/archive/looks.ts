import { followFiles, newNumbers } from '../../../lib/archive/chapters';
import { inEachList } from '../../../lib/archive/told';
import { letOthersIn } from '../../../shared/breathe';
import type { ProjectArchive, ProjectDomain } from '../../../shared/records/archive';
import { followDocuments } from './follow';
import { insertRows, withCharacterVisuals } from './merge';
import { withTold } from './olderArchive';
import { rowsIn, withRows } from './rows';
import type { ChapterScan, Skeleton } from './skeleton';

// When the archive is compared with the documents, and who leads then. What becomes of people, rules, volumes and acts is
// the same each time (`follow.ts`).
//
//   after a run, and before one   `followChanges`        the archive, which takes over what has changed
//   when the author asks for it   `arrangeAsDocuments`   the documents
//   before an agent's reports     `lookForReports`       the archive as that agent knows it, with what is new
//   after them                    `settleReports`        the archive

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
  const follow = (member: string, value: unknown) =>
    /^(?:in|out)Chapter$/.test(member) && typeof value === 'string'
      ? value.replace(/(?<=第\s*)[0-9]+(?=\s*章)/g, (number) =>
          String(numbers.get(Number(number)) ?? number),
        )
      : value;
  return numbers.size > 0
    ? { ...archive, plot: JSON.parse(JSON.stringify(plot), follow) }
    : archive;
}

/**
 * The archive as the reports of a round know it: that of the last look, but for the chapters. Where there is none, the
 * documents make the first.
 */
function beginLook(before: ProjectDomain | null, skeleton: Skeleton): ProjectDomain {
  const { domain, isComplete } = skeleton;
  const stored = withTold(before ?? { ...domain, archive: {} }, domain.archive);
  const chapters = chaptersOf(skeleton);
  const { schemaVersion, template, updatedAt, stale, binding } = domain;
  const begun = {
    ...domain,
    ...stored,
    ...{ schemaVersion, template, updatedAt, stale },
    archive: withChapters(withNewNumbers(stored.archive, chapters), chapters),
    binding: isComplete ? binding : stored.binding,
  };
  return before ? begun : followDocuments(begun, skeleton);
}

/** The people of the graph are those of the list, once there is one. */
const withDrawnPeople = (archive: ProjectArchive): ProjectArchive =>
  archive.characters?.graph ? withCharacterVisuals(archive) : archive;

/** No document tells the title and genre of a short drama: what the agent has found out stands. */
function withProfile(archive: ProjectArchive, { domain }: Skeleton, isOwnLook: boolean) {
  const [said, known] = [domain.archive.profile, archive.profile];
  if (!said) return archive;
  const isLed = isOwnLook && domain.template !== 'short-drama';
  return { ...archive, profile: isLed ? { ...known, ...said } : { ...said, ...known } };
}

/** The end of every look. What could not all be read says nothing. */
function endLook(domain: ProjectDomain, skeleton: Skeleton, isOwnLook: boolean): ProjectDomain {
  const stored = { ...domain, archive: withProfile(domain.archive, skeleton, isOwnLook) };
  if (!skeleton.isComplete) return stored;
  const followed = followDocuments(stored, skeleton, isOwnLook);
  return { ...followed, archive: withDrawnPeople(followed.archive) };
}

/** What has changed in the documents changes in the archive, and all else stays. */
export const followChanges = (domain: ProjectDomain, skeleton: Skeleton): ProjectDomain =>
  endLook(domain, skeleton, false);

/**
 * The archive of which the reports of a round speak: that of the last look, with what is new in the documents. People and
 * rules may only seem new there, and have got new names, so they come where the archive has none.
 */
export function lookForReports(before: ProjectDomain | null, skeleton: Skeleton): ProjectDomain {
  const stored = beginLook(before, skeleton);
  const looked = followChanges(stored, skeleton);
  const [rows, read] = [rowsIn(stored.archive), rowsIn(looked.archive)];
  const news = inEachList((list) => {
    const known = new Set([...rows[list], ...(stored.told?.[list] ?? [])].map(({ key }) => key));
    const isNamed = (list === 'roles' || list === 'rules') && rows[list].length > 0;
    return ({ key }: { readonly key: string }) => !isNamed && !known.has(key);
  });
  const grown = inEachList((list) => {
    const known = new Map(rows[list].map((row) => [row.key, row]));
    const present = read[list].filter((row) => known.has(row.key) || news[list](row));
    return insertRows(rows[list], present, ({ key }) => known.get(key));
  });
  const told = inEachList((list) => [
    ...(stored.told?.[list] ?? []),
    ...(looked.told?.[list].filter(news[list]) ?? []),
  ]);
  const { profile } = looked.archive;
  const archive = { ...stored.archive, ...(profile && { profile }) };
  return { ...stored, archive: withRows(archive, grown), told };
}

/** The end of a round that has reported: what it says of chapters changes nothing about which there are. */
export const settleReports = (domain: ProjectDomain, skeleton: Skeleton): ProjectDomain =>
  followChanges(
    { ...domain, archive: withChapters(domain.archive, chaptersOf(skeleton)) },
    skeleton,
  );

/** The author's own look: whatever the documents say holds. */
export const arrangeAsDocuments = (domain: ProjectDomain, skeleton: Skeleton): ProjectDomain =>
  endLook(domain, skeleton, true);

/** A look while no agent reports. */
export async function lookAtDocuments(
  stored: ProjectDomain | null,
  skeleton: Skeleton,
  end = followChanges,
): Promise<ProjectDomain> {
  const begun = beginLook(stored, skeleton);
  await letOthersIn();
  return end(begun, skeleton);
}
