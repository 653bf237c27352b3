import { normalizeRelativePath } from '../../shared/paths';
import type { ProjectFileChange } from '../../shared/records/file';

type Changes = readonly ProjectFileChange[];

const WHOLE = 'whole: ';

/** Sentences, the short ones with the next: a paragraph is known again though somebody in it has another name now. */
const SENTENCES = /[^\n]{9,}?(?:[。！？]|$)/gm;

/** By what the text of a file is known again in another one: as a `whole`, and by its sentences. */
const marksOf = (text = '', whole: string | undefined): ReadonlySet<string> =>
  new Set([...(text.match(SENTENCES) ?? []), ...(whole?.trim() ? [WHOLE + whole] : [])]);

/** Less than a paragraph, such as a line of an outline, may come to stand in another text by itself. */
const PARAGRAPH = 40;

/**
 * Puts those changes together that carried words from one file to another, such as new numbers for chapters.
 * Taken back one without the other, these words would stand in the work twice, or nowhere.
 */
export function groupMoves(
  changes: Changes,
  textBefore: (change: ProjectFileChange) => string | undefined,
  textAfter = ({ nextContent }: ProjectFileChange): string | undefined => nextContent,
): ReadonlyMap<ProjectFileChange, Changes> {
  const groups = new Map<ProjectFileChange, Changes>(changes.map((change) => [change, [change]]));
  const marked = changes.map((change) => ({
    change,
    before: marksOf(
      textBefore(change),
      change.previousContent ?? change.previousHash ?? textBefore(change),
    ),
    after: marksOf(textAfter(change), change.nextContent ?? change.nextHash),
  }));
  const sources = new Map<string, ProjectFileChange[]>();
  for (const { change, before, after } of marked) {
    for (const mark of before) {
      if (!after.has(mark)) sources.set(mark, [...(sources.get(mark) ?? []), change]);
    }
  }
  const join = (change: ProjectFileChange, source: ProjectFileChange) => {
    const [first = [], second = []] = [groups.get(change), groups.get(source)];
    const isOneFile = normalizeRelativePath(change.path) === normalizeRelativePath(source.path);
    // Words may leave a file and come again, but not before they have left.
    const isBackwards = isOneFile && changes.indexOf(source) > changes.indexOf(change);
    if (isBackwards || first === second) return;
    const joined = [...first, ...second];
    for (const member of joined) groups.set(member, joined);
  };
  for (const { change, before, after } of marked) {
    const carried = new Map<ProjectFileChange, number>();
    // Where all of it comes from is known. At the end of each chapter the same note to the readers may stand.
    const wholes = [...after].filter((mark) => mark.startsWith(WHOLE) && sources.has(mark));
    for (const mark of wholes.length > 0 ? wholes : after) {
      if (before.has(mark)) continue;
      for (const source of sources.get(mark) ?? []) {
        carried.set(source, (carried.get(source) ?? 0) + mark.length);
      }
    }
    for (const [source, length] of carried) {
      const isMostOf = (text = '') => length * 2 > text.length;
      const isMove =
        length >= PARAGRAPH || isMostOf(textBefore(source)) || isMostOf(textAfter(change));
      if (isMove) join(change, source);
    }
  }
  return groups;
}
