import { withoutBold } from '../../../lib/archive/headings';
import {
  groupDramaDocuments,
  isTextDocument,
  type WorkDocuments,
} from '../../../lib/archive/skeleton';
import { contradict, countFacts, hasOwnDocument, thingsIn } from '../../../lib/archive/told';
import { withoutLinks } from '../../../lib/links';
import { letOthersIn } from '../../../shared/breathe';
import { mapWithConcurrency } from '../../../shared/concurrency';
import { groupBy } from '../../../shared/groupBy';
import type { ProjectArchive, Told } from '../../../shared/records/archive';
import { classifyProjectFile, isOldDraft, REFERENCE_FOLDER } from '../../../shared/wordCounts';

// Authors move people, volumes and rules into lists and notes that feed no page, and name them in others all the time.
// Who has lost the own place has moved if notes still tell the same, or name it more often than before.

const MARKS = /^[\s#>*+-]*(?:[0-9]+(?:\.[0-9]+)*[.、\s]\s*)?|[\s#]+$/g;

/** What a heading, a line of a list or a cell of a table begins with or has in brackets, and what stands beside that. */
function listedIn(line: string, file: string, known: ReadonlySet<string>): readonly Told[] {
  const cells = withoutBold(withoutLinks(line))
    .split('|')
    .map((cell) => cell.replace(MARKS, ''));
  return cells.flatMap((text) => {
    const [, begin = '', inBrackets = ''] = /^([^，,：:（(]*)(?:[（(]([^）)]+))?/.exec(text) ?? [];
    const names = new Set([text, begin, ...begin.split(/\s+/), inBrackets]);
    const meant = [...names].filter((name) => known.has(name));
    return meant.map((name) => ({
      key: name,
      name,
      trait: text.replace(name, '').replace(/^[\s\p{P}]+/u, ''),
      facts: cells.join('\n'),
      source: { file, heading: name },
    }));
  });
}

const namesOf = ({ key, source }: Told): readonly string[] => [key, source?.heading ?? key];

/** The places where notes list something, by its name. */
export type Listed = ReadonlyMap<string, readonly Told[]>;

/** The documents that list something. */
export const filesWith = (name: string, listed: Listed): ReadonlySet<string | undefined> =>
  new Set(listed.get(name)?.map(({ source }) => source?.file));

/**
 * Where all notes list what archives have, also those that feed no page. A drama's delivery repeats its people, and
 * its source has others.
 */
export async function readListed(
  documents: WorkDocuments,
  isDrama: boolean,
  archives: readonly ProjectArchive[],
): Promise<Listed> {
  const things = archives.flatMap((archive) => Object.values(thingsIn(archive)).flat());
  const known = new Set(things.flatMap(namesOf));
  const roles = isDrama && (await groupDramaDocuments(documents));
  const apart = roles ? [...roles.delivery, ...roles.source] : [];
  const others = new Set(apart.map(({ path }) => path));
  const notes = documents.paths.filter(
    (path) =>
      isTextDocument(path) &&
      !others.has(path) &&
      !isOldDraft(path) &&
      !path.startsWith(`${REFERENCE_FOLDER}/`) &&
      classifyProjectFile(path) !== 'manuscript',
  );
  const listed = await mapWithConcurrency(notes, 8, async (path) => {
    const text = await documents.read(path);
    await letOthersIn();
    return text.split('\n').flatMap((line) => listedIn(line, path, known));
  });
  return groupBy(listed.flat(), ({ name }) => name);
}

/** The lines that name something, but for those that say something else there. */
function placesOf(thing: Told, listed: Listed): readonly Told[] {
  const places = [...new Set(namesOf(thing))].flatMap((name) => listed.get(name) ?? []);
  // An outline may have been written anew.
  return places.filter((place) => thing.within !== undefined || !contradict(thing, place));
}

/** With how often notes name it beside its own place. */
export function withMentions(thing: Told, listed: Listed): Told {
  const { source } = thing;
  if (!source) return thing;
  const places = placesOf(thing, listed);
  const own = places.filter((place) => place.source?.file === source.file).length;
  const mentions = places.length - (hasOwnDocument(thing) ? own : Math.min(own, 1));
  return { ...thing, ...(mentions > 0 && { mentions }) };
}

/** Whether notes still tell of something that has lost its own place. */
export function isListed(thing: Told, listed: Listed): boolean {
  const places = placesOf(thing, listed);
  const tells = (place: Told) => (place.trait && thing.trait) || countFacts(thing, place) > 0;
  return places.length > (thing.mentions ?? 0) || places.some(tells);
}
