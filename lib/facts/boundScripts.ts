import { type DramaFile, sumOf, withRole } from './dramaFiles';

const linesOf = ({ text }: DramaFile): readonly string[] =>
  text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);

/** How many episodes a script holds. One that names none is the whole drama. */
const breadth = ({ episodeIds }: DramaFile): number => episodeIds.length || Number.MAX_VALUE;

/** Whether a script is for the episodes of another one, and for more than those. */
const mayBind = (file: DramaFile, other: DramaFile): boolean =>
  breadth(other) < breadth(file) &&
  (file.episodeIds.length === 0 || other.episodeIds.every((id) => file.episodeIds.includes(id)));

/** Most of it: an episode may have been touched up since it was bound. */
const standsIn = (script: DramaFile, bound: ReadonlySet<string>): boolean => {
  const lines = linesOf(script);
  return lines.filter((line) => bound.has(line)).length > lines.length / 2;
};

/** The files of a drama, where scripts that are bound in another one add nothing to it a second time. */
export function withoutBoundTwice(files: readonly DramaFile[]): readonly DramaFile[] {
  const counted = new Map<DramaFile, DramaFile>();
  for (const file of withRole(files, 'script').sort((a, b) => breadth(a) - breadth(b))) {
    const narrower = [...counted.values()].filter((other) => mayBind(file, other));
    const lines = new Set(narrower.length > 0 ? linesOf(file) : []);
    const bound = narrower.filter((other) => standsIn(other, lines));
    counted.set(file, {
      ...file,
      words: Math.max(0, file.words - sumOf(bound, ({ words }) => words)),
      dialogueChars: Math.max(
        0,
        file.dialogueChars - sumOf(bound, ({ dialogueChars }) => dialogueChars),
      ),
    });
  }
  return files.map((file) => counted.get(file) ?? file);
}
