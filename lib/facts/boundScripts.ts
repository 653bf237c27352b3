import { sumOf } from '../../shared/numbers';
import { dramaEpisodeIds } from '../script';
import { type DramaFile, withRole } from './dramaFiles';

/** Without who speaks them: a hero may have got another name since. */
const linesOf = ({ text }: DramaFile): readonly string[] =>
  text
    .split('\n')
    .map((line) => line.replace(/^[^:：]{1,12}[:：]/, '').trim())
    .filter(Boolean);

/** How many episodes a script holds. One that names none is the whole drama. */
const breadth = ({ episodeIds }: DramaFile): number => episodeIds.length || Number.MAX_VALUE;

/** Whether a script is for all the episodes of another one. */
const covers = ({ episodeIds }: DramaFile, other: DramaFile): boolean =>
  episodeIds.length === 0 || other.episodeIds.every((id) => episodeIds.includes(id));

/** Most of it: an episode may have been touched up since it was bound. */
const standsIn = (script: DramaFile, bound: ReadonlySet<string>): boolean => {
  const lines = linesOf(script);
  return lines.filter((line) => bound.has(line)).length > lines.length / 2;
};

/** The episodes that a binding tells one after another: "## EP03 两本账", "第三集". */
function headedIn({ text }: DramaFile): readonly string[] {
  const headings = (text.match(/^(?:#|[ \t\u3000*【]*(?:EP|第)).*/gim) ?? []).map(dramaEpisodeIds);
  return headings.filter((ids) => ids.length > 0).length > 1 ? headings.flat() : [];
}

/** Whether a binding holds an episode in words that it no longer has, since it was written anew. */
const isOlderIn = (script: DramaFile, file: DramaFile, headed: readonly string[]): boolean =>
  breadth(script) < breadth(file) && script.episodeIds.every((id) => headed.includes(id));

/**
 * The files of a drama, where no text counts twice: scripts that are bound in another one add nothing to
 * it, and of several drafts of one script only the latest counts.
 */
export function withoutBoundTwice(files: readonly DramaFile[]): readonly DramaFile[] {
  const counted = new Map<DramaFile, DramaFile>();
  const scripts = withRole(files, 'script').sort(
    (a, b) => breadth(a) - breadth(b) || a.modifiedAt - b.modifiedAt,
  );
  for (const file of scripts) {
    const covered = [...counted.keys()].filter((other) => covers(file, other));
    const lines = new Set(covered.length > 0 ? linesOf(file) : []);
    const headed = covered.length > 0 ? headedIn(file) : [];
    const bound = covered.filter(
      (other) => standsIn(other, lines) || isOlderIn(other, file, headed),
    );
    for (const draft of bound.filter((other) => breadth(other) === breadth(file))) {
      counted.set(draft, { ...draft, words: 0, dialogueChars: 0 });
    }
    const known = bound.flatMap((other) => counted.get(other) ?? []);
    counted.set(file, {
      ...file,
      words: Math.max(0, file.words - sumOf(known, ({ words }) => words)),
      dialogueChars: Math.max(
        0,
        file.dialogueChars - sumOf(known, ({ dialogueChars }) => dialogueChars),
      ),
    });
  }
  return files.map((file) => counted.get(file) ?? file);
}
