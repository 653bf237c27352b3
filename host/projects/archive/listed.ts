import { withoutBold } from '../../../lib/archive/headings';
import { inOneWriting } from '../../../lib/archive/oneWriting';
import { isPart } from '../../../lib/archive/personNames';
import {
  groupDramaDocuments,
  isTextDocument,
  type WorkDocuments,
} from '../../../lib/archive/skeleton';
import { contradict, hasOwnDocument, likeness } from '../../../lib/archive/told';
import { withoutLinks } from '../../../lib/links';
import { stripFileExtension } from '../../../lib/manuscript';
import { createBreather, letOthersIn, mapInPieces } from '../../../shared/breathe';
import { mapWithConcurrency } from '../../../shared/concurrency';
import { groupBy } from '../../../shared/groupBy';
import { baseName } from '../../../shared/paths';
import type { ArchiveSource, Told } from '../../../shared/records/archive';
import { classifyProjectFile, isOldDraft, REFERENCE_FOLDER } from '../../../shared/wordCounts';

// Authors move people, volumes and rules into lists and notes that feed no page, and name them in others all the time.
// Who has lost the own place has moved if notes still tell the same, or name it more often than before.

const MARKS = /^[\s#>*+-]*(?:[0-9]+(?:\.[0-9]+)*[.、\s]\s*)?|(?<![\s#])[\s#]+$/g;
const MARKS_BEHIND = /(?<![\s#])[\s#]+$/;

/** A place where notes name something. */
export interface Place extends Told {
  readonly source: ArchiveSource;
  readonly isHeading: boolean;
}

/**
 * What a heading, a line of a list or a cell of a table begins with, has in brackets or behind a colon, and what
 * stands beside that.
 */
function listedIn(
  line: string,
  source: ArchiveSource,
  known: ReadonlySet<string>,
): readonly Place[] {
  const isHeading = /^\s*#{1,6}\s/.test(line);
  const cells = line.split('|').map((cell) => cell.replace(MARKS, ''));
  const facts = cells.join('\n');
  return cells.flatMap((text) => {
    const [, begin = '', inBrackets = ''] = /^([^，,：:（(]*)(?:[（(]([^）)]+))?/.exec(text) ?? [];
    const [, value = ''] = /^[^：:]*[：:]\s*([^，,；;（(]+)/.exec(text) ?? [];
    const names = new Set([text, begin, ...begin.split(/\s+/), inBrackets, value]);
    const meant = [...names].filter((name) => known.has(name));
    return meant.map((name) => {
      const said = text.replace(name, '').replace(/^[\s\p{P}]+|(?<![\s\p{P}])[\s\p{P}]+$/gu, '');
      // "主角：沈砚" says no more of him than "沈砚".
      return { key: name, name, trait: isPart(said) ? '' : said, facts, source, isHeading };
    });
  });
}

/**
 * A volume bears its name behind a number, which may be another one there. One that goes by what happens in it has the
 * headings of its acts, which may stand in another volume now.
 */
const namesOf = ({ key, name, trait, source }: Told): readonly string[] =>
  [key, ...(name === trait ? [] : [name, source?.heading])].flatMap((one) =>
    one ? inOneWriting(one) : [],
  );

/** The places where notes list something, by its name. */
export type Listed = ReadonlyMap<string, readonly Place[]>;

export const placesWith = (name: string, listed: Listed): readonly Place[] =>
  listed.get(inOneWriting(name)) ?? [];

/** Where notes say the same, whatever heading it stands below now. A word or two may be said of anything. */
export const placesSaying = ({ trait = '' }: Told, listed: Listed): readonly Place[] =>
  trait.length > 5 ? placesWith(trait, listed) : [];

/** All notes of a work, also those that feed no page. A drama's delivery repeats its people, and its source has others. */
export async function readNotes(
  documents: WorkDocuments,
  isDrama: boolean,
): Promise<ReadonlyMap<string, string>> {
  const roles = isDrama && (await groupDramaDocuments(documents));
  const apart = roles ? [...roles.delivery, ...roles.source] : [];
  const others = new Set(apart.map(({ path }) => path));
  const isNote = (path: string) =>
    isTextDocument(path) &&
    !others.has(path) &&
    !isOldDraft(path) &&
    !path.startsWith(`${REFERENCE_FOLDER}/`) &&
    classifyProjectFile(path) !== 'manuscript';
  const notes = await mapInPieces(documents.paths, (path) => (isNote(path) ? path : []));
  const texts = await mapWithConcurrency(notes.flat(), 8, async (path) => {
    const text = await documents.read(path);
    return [path, text] as const;
  });
  return new Map(texts);
}

/** Where notes list these things. */
export async function listIn(
  notes: ReadonlyMap<string, string>,
  things: readonly Told[],
): Promise<Listed> {
  await letOthersIn();
  const former = things.flatMap(({ formerly = [] }) => formerly.map(inOneWriting));
  const told = things.flatMap(({ trait }) => (trait ? inOneWriting(trait) : []));
  const known = new Set([...things.flatMap(namesOf), ...former, ...told]);
  const breathe = createBreather();
  const listed: Place[] = [];
  for (const [file, text] of notes) {
    let heading = stripFileExtension(baseName(file));
    const read = new Set<string>();
    for (const line of withoutBold(withoutLinks(text)).split('\n')) {
      await breathe();
      heading = /^\s*#{1,6}\s+(\S.*)$/.exec(line)?.[1]?.replace(MARKS_BEHIND, '') ?? heading;
      // "## 备注" may stand there a thousand times, and says no more than once.
      const said = `${heading}\n${line}`;
      if (line && !read.has(said))
        listed.push(...listedIn(inOneWriting(line), { file, heading }, known));
      read.add(said);
    }
  }
  return groupBy(listed, ({ name }) => name);
}

const saysOther = (thing: Told, { trait, facts }: Place) =>
  contradict(thing, { trait }) && contradict(thing, { trait: facts });

/** The places that name something, but for those that say something else there. */
export function placesOf(thing: Told, listed: Listed): readonly Place[] {
  const places = [...new Set(namesOf(thing))].flatMap((name) => listed.get(name) ?? []);
  return places.filter((place) => !saysOther(thing, place));
}

/** With how often notes name it beside its own place. */
export function withMentions(thing: Told, listed: Listed): Told {
  const places = placesOf(thing, listed);
  const own = places.filter(({ source }) => source.file === thing.source?.file).length;
  const mentions = places.length - (hasOwnDocument(thing) ? own : Math.min(own, 1));
  return { ...thing, ...(mentions > 0 && { mentions }) };
}

/** Whether notes still tell of something that has lost its own place. */
export function isListed(thing: Told, listed: Listed): boolean {
  const places = placesOf(thing, listed);
  const tells = (place: Place) =>
    (place.trait && thing.trait && !saysOther(thing, place)) || likeness(thing, place) > 0;
  return places.length > (thing.mentions ?? 0) || places.some(tells);
}
