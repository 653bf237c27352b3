import { normalizeRelativePath } from '../../shared/paths';
import type { ProjectFileChange } from '../../shared/records/file';
import { textBefore } from './diffText';

type Changes = readonly ProjectFileChange[];

const WHOLE = 'whole: ';

/** Sentences, the short ones with the next: a paragraph is known again though somebody in it has another name now. */
const SENTENCES = /[^\n]{9,}?(?:[。！？]|$)/gm;

/** By what the text of a file is known again in another one: as a `whole`, and by its sentences. */
const marksOf = (text = '', whole: string | undefined): ReadonlySet<string> =>
  new Set([...(text.match(SENTENCES) ?? []), ...(whole?.trim() ? [WHOLE + whole] : [])]);

/** Less than a paragraph, such as a line of an outline, may come to stand in another text by itself. */
const PARAGRAPH = 40;

/** What stood in a file before a change and after it, where the record of the change does not tell. */
export interface LongTexts {
  readonly before?: string | undefined;
  readonly after?: string | undefined;
}

/**
 * Puts those changes together that carried words from one file to another, such as new numbers for chapters.
 * Taken back one without the other, these words would stand in the work twice, or nowhere.
 */
export function groupMoves(
  changes: Changes,
  longTexts: readonly LongTexts[] = [],
): ReadonlyMap<ProjectFileChange, Changes> {
  const groups = new Map<ProjectFileChange, Changes>(changes.map((change) => [change, [change]]));
  const told = changes.map((change, index) => {
    const { previousContent, previousHash, nextContent, nextHash } = change;
    const before = textBefore(change) ?? longTexts[index]?.before;
    const after = nextContent ?? longTexts[index]?.after;
    const had = marksOf(before, previousContent ?? previousHash ?? before);
    return { change, index, before, after, had, has: marksOf(after, nextContent ?? nextHash) };
  });
  const sources = new Map<string, (typeof told)[number][]>();
  for (const one of told) {
    for (const mark of one.had) {
      if (!one.has.has(mark)) sources.set(mark, [...(sources.get(mark) ?? []), one]);
    }
  }
  for (const { change, index, after, had, has } of told) {
    const carried = new Map<(typeof told)[number], number>();
    // Where all of it comes from is known. At the end of each chapter the same note to the readers may stand.
    const wholes = [...has].filter((mark) => mark.startsWith(WHOLE) && sources.has(mark));
    for (const mark of wholes.length > 0 ? wholes : has) {
      if (had.has(mark)) continue;
      for (const source of sources.get(mark) ?? []) {
        carried.set(source, (carried.get(source) ?? 0) + mark.length);
      }
    }
    for (const [source, length] of carried) {
      const isMostOf = (text = '') => length * 2 > text.length;
      const isMove = length >= PARAGRAPH || isMostOf(source.before) || isMostOf(after);
      const isOneFile =
        normalizeRelativePath(change.path) === normalizeRelativePath(source.change.path);
      // Words may leave a file and come again, but not before they have left.
      const isBackwards = isOneFile && source.index > index;
      const [own = [], theirs = []] = [groups.get(change), groups.get(source.change)];
      if (!isMove || isBackwards || own === theirs) continue;
      const joined = [...own, ...theirs];
      for (const member of joined) groups.set(member, joined);
    }
  }
  return groups;
}
