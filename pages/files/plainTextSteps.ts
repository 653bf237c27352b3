import { ChangeSet, type ChangeSpec, Text } from '@codemirror/state';
import { changedSentences } from '../../shared/changedSentences';
import { changeBetween } from '../../shared/lineDiff';
import type { OpenFile } from '../stores/rightPanelTabs';
import { editableText } from './editor/sourceForm';

/*
 * The browser would undo whatever has changed last in a text area, also what an agent has written there out of sight, and
 * it forgets all steps with the area. So a plain text has steps of its own. Say its author adds 钟响。, and the agent gives
 * the hero another name and adds 雨停。: undo then takes back 钟响。 and nothing else.
 */

/** A text as it came from outside, and what its author has made of it. */
interface Stand {
  readonly source: string;
  readonly file: OpenFile;
  readonly value: string;
}

/** What leads to another text: a change of its author's taken back, or all that stood there before others. */
type Step = ChangeSet | Stand;

export interface PlainText extends Stand {
  readonly done: readonly Step[];
  readonly undone: readonly Step[];
}

export const plainText = (source: string, file: OpenFile): PlainText => ({
  source,
  file,
  value: editableText(source),
  done: [],
  undone: [],
});

/** The text once its author has typed, up to the caret. */
export function withTyped(text: PlainText, value: string, caret: number): PlainText {
  const { value: before, done } = text;
  if (value === before) return text;
  // Where a word stands twice, only the caret tells which of the two is new.
  const below = before.endsWith(value.slice(caret)) ? value.length - caret : 0;
  const old = before.slice(0, before.length - below);
  const now = value.slice(0, value.length - below);
  let { head, tail } = changeBetween(old, now);
  // A break belongs to what follows it, as in all that others write.
  const isMovable = (all: string) => /^$|\n$/.test(all.slice(head, all.length - tail));
  while (old[head - 1] === '\n' && isMovable(old) && isMovable(now))
    [head, tail] = [head - 1, tail + 1];
  const insert = old.slice(head, old.length - tail);
  const back = ChangeSet.of({ from: head, to: now.length - tail, insert }, value.length);
  return { ...text, value, done: [...done, back], undone: [] };
}

/** Steps as they lead on from a text into which others have written. */
function pastOthers(steps: readonly Step[], written: ChangeSet): readonly Step[] {
  const moved = [...steps];
  let others = written;
  for (let i = steps.length - 1; i >= 0; i -= 1) {
    const step = steps[i];
    if (!(step instanceof ChangeSet)) break;
    const reworded: ChangeSpec[] = [];
    const rest: ChangeSpec[] = [];
    others.iterChanges((from, to, start, end, insert) => {
      let isGone = false;
      step.iterChangedRanges((first, last) => {
        isGone ||= from < to && first <= from && to <= last;
      });
      // With a word goes what others have made of it. What they have added stays.
      if (isGone) reworded.push({ from: start, to: end });
      else rest.push({ from, to, insert });
    }, true);
    moved[i] = ChangeSet.of([step.map(others, true), reworded], others.newLength);
    others = ChangeSet.of(rest, others.length).map(step);
  }
  return moved;
}

/** The text once another has come from outside. What others have written beside its author is no step of theirs. */
export function withOthers(
  text: PlainText,
  source: string,
  file: OpenFile,
  isBeside = file.isJoined,
): PlainText {
  const { done, undone, ...before } = text;
  const next = plainText(source, file);
  if (!isBeside) return { ...next, done: [...done, before] };
  const changes = changedSentences(before.value, next.value);
  const others = ChangeSet.of(changes, before.value.length);
  return { ...next, done: pastOthers(done, others), undone: pastOthers(undone, others) };
}

/** Takes the last of the author's steps back, or does it again. */
export function withStep(text: PlainText, way: 'undo' | 'redo'): PlainText {
  const { done, undone, ...now } = text;
  const [steps, others] = way === 'undo' ? [done, undone] : [undone, done];
  const step = steps.at(-1);
  if (!step) return text;
  const next = (stand: Stand, back: readonly Step[]): PlainText => {
    const [rest, all] = [steps.slice(0, -1), [...others, ...back]];
    return { ...stand, done: way === 'undo' ? rest : all, undone: way === 'undo' ? all : rest };
  };
  if (!(step instanceof ChangeSet)) return next(step, [now]);
  // Others have taken out all that it would change.
  if (step.empty) return withStep(next(now, []), way);
  const lines = Text.of(now.value.split('\n'));
  return next({ ...now, value: step.apply(lines).toString() }, [step.invert(lines)]);
}
