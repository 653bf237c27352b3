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

/** What an agent knows of a document that is saved beside it, and what not. */
interface Known {
  /** The lines that it has not read. */
  unread?: ReadonlySet<string>;
  /** Those that were added before it began, which it may have been asked to take out. */
  earlier?: Set<string>;
  /** The lines that were deleted since it has last read all. From an older reading, they come back. */
  deleted?: ReadonlySet<string>;
  /** It has read all since the last save. */
  isRead?: boolean;
  /** Anybody else has written there since it has last read all. */
  isChanged?: boolean;
  /** The last saved text, with and without what it has not read, and the lines that its author has added. */
  saved?: { readonly text: string; readonly asRead?: string; readonly own: readonly string[] };
}

/**
 * Follows what an agent has not read of the documents that are saved beside it, and tells in `leftOut` whether it has
 * left out words there unread.
 */
export function followUnread(leftOut: Map<string, LeftOut>) {
  const documents = new Map<string, Known>();
  const at = (path: string): Known => {
    const known = documents.get(path) ?? {};
    documents.set(path, known);
    return known;
  };
  /** All that it has said in its calls, and what it says in those of its present step. */
  let said = '';
  let saying = '';

  return {
    onCalls(calls: string): void {
      const text = unmarked(calls);
      said += text;
      saying = text;
      // What it takes out by name, it knows.
      for (const known of documents.values()) {
        known.unread &&= new Set([...known.unread].filter((line) => !text.includes(line)));
      }
    },
    /** It has looked at a part of the document: these lines alone it has not seen. */
    onShown(path: string, rest: readonly string[]): void {
      const unseen = new Set(linesOf(rest.join('\n')));
      const known = at(path);
      known.unread &&= new Set([...known.unread].filter((line) => unseen.has(line)));
    },
    onRead(path: string): void {
      const nothing = { unread: new Set<string>(), deleted: undefined };
      Object.assign(at(path), nothing, { isRead: true, isChanged: false });
    },
    /**
     * Since its last answer, its author has gone on from a text that it knows. What they have deleted there, they may ask
     * it for; and what their `request` quotes, it has read.
     */
    onWrittenBefore(path: string, before: string, text: string, request: string): void {
      // What it has just left out is not there to be known.
      if (leftOut.get(path)) return;
      const lines = new Set(linesOf(before));
      const quoted = changedSentences(before, text)
        .map(({ insert }) => insert.trim().replace(/\p{P}$/u, ''))
        .filter((words) => words && request.includes(words));
      const isKnown = (line: string) =>
        lines.has(line) || quoted.some((words) => line.includes(words));
      const own = linesOf(text).filter((line) => !isKnown(line));
      const words = { unread: new Set(own), earlier: new Set(own), deleted: new Set<string>() };
      Object.assign(at(path), words, { saved: { text, asRead: before, own } });
      leftOut.set(path, false);
    },
    /** What was saved there last, and the text that it began with for the agent. */
    savedWords: (path: string) => documents.get(path)?.saved,
    onOthers: (path: string): void => void Object.assign(at(path), { isChanged: true }),
    isPartlyUnseen: (path: string): boolean => documents.get(path)?.isChanged === true,
    onSaved(path: string, found: string, left: string): void {
      const known = at(path);
      const { unread, deleted, isRead, saved: last } = known;
      const withoutUnread = () => last?.asRead && joinTexts(last.text, last.asRead, found);
      const asRead = isRead ? found : withoutUnread();
      const before = linesOf(found);
      const isAdded = (line: string) => !before.includes(line) || last?.own.includes(line);
      known.isRead = false;
      known.saved = { text: left, asRead, own: linesOf(left).filter(isAdded) };
      // What it has not read at all it may remember from long ago.
      const seen = new Set(unread && before.filter((line) => !unread.has(line)));
      known.unread = new Set(linesOf(left).filter((line) => !seen.has(line)));
      const [now, text] = [new Set(linesOf(left)), unmarked(left)];
      // One that has only grown is still there, and an agent may put something behind what it knows of it.
      const isGone = (line: string) => !now.has(line) && !text.includes(line);
      known.deleted = new Set([...(deleted ?? []), ...before].filter(isGone));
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
      const known = at(path);
      const { unread, deleted, earlier, saved } = known;
      if (!unread || !deleted || unread.size + deleted.size === 0) return;
      const whole = allTexts();
      const texts = whole.map(linesOf);
      const now = texts.pop() ?? [];
      // A command may divide a chapter or give it another number: its author's words go along. Who writes it anew says it.
      const missing = saved?.own.filter((line) => !now.includes(line)) ?? [];
      if (isOwn && missing.length > 0 && !now.every((line) => saying.includes(line))) {
        const there = new Set(beside().flatMap(linesOf));
        if (missing.every((line) => there.has(line))) return;
      }
      const tellLeftOut = () => leftOut.set(path, saved?.asRead ?? true);
      if (isOwn && now.some((line) => deleted.has(line))) tellLeftOut();
      const older = new Set(texts.flat());
      const isMade = (line: string) => isOwn && !older.has(line) && !said.includes(line);
      const { asRead = '', text = '' } = saved ?? {};
      // A chapter may be written anew altogether: then none of its old words have a place.
      const isOther = () =>
        !now.slice(1).some((line) => older.has(line)) &&
        joinTexts(asRead, text, whole.at(-1) ?? '') === undefined;
      // Whoever moves a document, or goes by its text as it is now, takes out on purpose what stood there before it began.
      const isSaid = () => now.length > 0 && now.every((line) => said.includes(line));
      const isFromMemory = earlier !== undefined && isOwn && isSaid() && !isOther();
      const isMissed = (line: string) => unread.has(line) && (isFromMemory || !earlier?.has(line));
      const still = new Set(unread);
      const changes = diffIndices(texts.at(-1) ?? [], now);
      for (const { buffer1Content: were, buffer2Content: are } of changes) {
        if (!were.some((line) => unread.has(line))) continue;
        // Another name leaves all signs between the words. A command that was given an older copy lacks some.
        const isLost = !are.some(isMade) || signsIn(are) < signsIn(were);
        if (isLost && were.some(isMissed)) tellLeftOut();
        const isEarlier = were.some((line) => earlier?.has(line));
        for (const line of are) {
          still.add(line);
          if (isEarlier) earlier?.add(line);
        }
      }
      known.unread = new Set(now.filter((line) => still.has(line)));
    },
  };
}
