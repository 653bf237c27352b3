import { diffIndices } from 'node-diff3';
import { changedSentences, joinTexts } from '../../shared/joinTexts';
import { trimmedLines } from '../../shared/textLikeness';

/*
 * An agent may write a chapter from an older reading, and so leave out what its author has saved there since. Or it
 * gives somebody another name in all chapters, also in words that it has never read. The first text it says itself, in
 * the call that writes it. The second a command makes of what stands there, and no call holds a line of that.
 */

/** A shell or JSON may have marked some of the signs. */
const unmarked = (text: string) => text.replaceAll('\\', '');

const linesOf = (text: string): string[] => trimmedLines(unmarked(text)).filter(Boolean);

const signsIn = (lines: readonly string[]): number => lines.join('').match(/\p{P}/gu)?.length ?? 0;

/** Whether an agent has left out words unread, if possible with the saved text as it is without these. */
export type LeftOut = boolean | string;

/**
 * Follows what an agent has not read of the documents that are saved beside it, and tells in `leftOut` whether it has
 * left out words there unread.
 */
export function followUnread(leftOut: Map<string, LeftOut>) {
  /** By the documents, their lines. */
  const unread = new Map<string, ReadonlySet<string>>();
  /** Those that were added before it began, which it may have been asked to take out. */
  const earlier = new Map<string, Set<string>>();
  /** The lines that were deleted there. From an older reading, they come back. */
  const deleted = new Map<string, ReadonlySet<string>>();
  /** Those that it has read as a whole since they were last saved. */
  const read = new Set<string>();
  /** The last saved text of each, with and without what it has not read, and the lines that its author has added. */
  const saved = new Map<
    string,
    { readonly text: string; readonly asRead?: string; readonly own: readonly string[] }
  >();
  /** Where anybody else has written since it last read the whole document. */
  const changed = new Set<string>();
  /** All that it has said in its calls, and what it says in those of its present step. */
  let said = '';
  let saying = '';

  return {
    onCalls(calls: string): void {
      const text = unmarked(calls);
      said += text;
      saying = text;
      // What it takes out by name, it knows.
      for (const [path, lines] of unread) {
        unread.set(path, new Set([...lines].filter((line) => !text.includes(line))));
      }
    },
    /** It has looked at a part of the document: these lines alone it has not seen. */
    onShown(path: string, rest: readonly string[]): void {
      const unseen = new Set(linesOf(rest.join('\n')));
      const lines = unread.get(path);
      if (lines) unread.set(path, new Set([...lines].filter((line) => unseen.has(line))));
    },
    onRead(path: string): void {
      unread.set(path, new Set());
      deleted.delete(path);
      read.add(path);
      changed.delete(path);
    },
    /**
     * Since its last answer, its author has gone on from a text that it knows. What they have deleted there, they may ask
     * it for; and what their `request` quotes, it has read.
     */
    onWrittenBefore(path: string, known: string, text: string, request: string): void {
      // What it has just left out is not there to be known.
      if (leftOut.get(path)) return;
      const lines = new Set(linesOf(known));
      const quoted = changedSentences(known, text)
        .map(({ insert }) => insert.trim().replace(/\p{P}$/u, ''))
        .filter((words) => words && request.includes(words));
      const isKnown = (line: string) =>
        lines.has(line) || quoted.some((words) => line.includes(words));
      const own = linesOf(text).filter((line) => !isKnown(line));
      unread.set(path, new Set(own));
      earlier.set(path, new Set(own));
      deleted.set(path, new Set());
      saved.set(path, { text, asRead: known, own });
      leftOut.set(path, false);
    },
    /** What was saved there last, and the text that it began with for the agent. */
    savedWords: (path: string) => saved.get(path),
    onOthers: (path: string): void => void changed.add(path),
    isPartlyUnseen: (path: string): boolean => changed.has(path),
    onSaved(path: string, found: string, left: string): void {
      const lines = unread.get(path);
      const last = saved.get(path);
      const withoutUnread = () => last?.asRead && joinTexts(last.text, last.asRead, found);
      const asRead = read.delete(path) ? found : withoutUnread();
      const before = linesOf(found);
      const isAdded = (line: string) => !before.includes(line) || last?.own.includes(line);
      saved.set(path, { text: left, asRead, own: linesOf(left).filter(isAdded) });
      // What it has not read at all it may remember from long ago.
      const known = new Set(lines && linesOf(found).filter((line) => !lines.has(line)));
      unread.set(path, new Set(linesOf(left).filter((line) => !known.has(line))));
      const [now, text] = [new Set(linesOf(left)), unmarked(left)];
      // One that has only grown is still there, and an agent may put something behind what it knows of it.
      const isGone = (line: string) => !now.has(line) && !text.includes(line);
      deleted.set(path, new Set([...(deleted.get(path) ?? []), ...before].filter(isGone)));
      // An editor saves only over what it has read: of what was left out by then, its author knows.
      leftOut.set(path, false);
    },
    /**
     * Of all texts that stood there, the last has come by a step of the agent, or by another program; `beside` are those
     * that have come to other files with it.
     */
    onWritten(
      path: string,
      allTexts: () => readonly string[],
      isOwn: boolean,
      beside: () => readonly string[] = () => [],
    ): void {
      const [lines, gone] = [unread.get(path), deleted.get(path)];
      if (!lines || !gone || lines.size + gone.size === 0) return;
      const whole = allTexts();
      const texts = whole.map(linesOf);
      const now = texts.pop() ?? [];
      // A command may divide a chapter or give it another number: its author's words go along. Who writes it anew says it.
      const missing = saved.get(path)?.own.filter((line) => !now.includes(line)) ?? [];
      if (isOwn && missing.length > 0 && !now.every((line) => saying.includes(line))) {
        const there = new Set(beside().flatMap(linesOf));
        if (missing.every((line) => there.has(line))) return;
      }
      const tellLeftOut = () => leftOut.set(path, saved.get(path)?.asRead ?? true);
      if (isOwn && now.some((line) => gone.has(line))) tellLeftOut();
      const older = new Set(texts.flat());
      const isMade = (line: string) => isOwn && !older.has(line) && !said.includes(line);
      const before = earlier.get(path);
      const { asRead = '', text = '' } = saved.get(path) ?? {};
      // A chapter may be written anew altogether: then none of its old words have a place.
      const isOther = () =>
        !now.slice(1).some((line) => older.has(line)) &&
        joinTexts(asRead, text, whole.at(-1) ?? '') === undefined;
      // Whoever moves a document, or goes by its text as it is now, takes out on purpose what stood there before it began.
      const isSaid = () => now.length > 0 && now.every((line) => said.includes(line));
      const isFromMemory = before !== undefined && isOwn && isSaid() && !isOther();
      const isMissed = (line: string) => lines.has(line) && (isFromMemory || !before?.has(line));
      const still = new Set(lines);
      const changes = diffIndices(texts.at(-1) ?? [], now);
      for (const { buffer1Content: were, buffer2Content: are } of changes) {
        if (!were.some((line) => lines.has(line))) continue;
        // Another name leaves all signs between the words. A command that was given an older copy lacks some.
        const isLost = !are.some(isMade) || signsIn(are) < signsIn(were);
        if (isLost && were.some(isMissed)) tellLeftOut();
        const isEarlier = were.some((line) => before?.has(line));
        for (const line of are) {
          still.add(line);
          if (isEarlier) before?.add(line);
        }
      }
      unread.set(path, new Set(now.filter((line) => still.has(line))));
    },
  };
}
