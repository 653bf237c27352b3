import { diffIndices } from 'node-diff3';
import { changedSentences } from '../../shared/changedSentences';
import { joinParts, joinTexts } from '../../shared/joinTexts';
import { isMostlyIn, trimmedLines } from '../../shared/textLikeness';

/*
 * An agent may write a chapter from an older reading, and so leave out what its author has saved there since. Or it
 * gives somebody another name in all chapters, also in words that it has never read. The first text it says itself, in
 * the call that writes it. The second a command makes of what stands there, and no call holds a line of that.
 *
 *   the agent reads            雾。灯灭了。
 *   its author saves           雾。她笑了。灯灭了。
 *   it writes from memory      雾。灯还亮着。
 *   at the end of its step     雾。她笑了。灯还亮着。
 */

/** A shell or JSON may have marked some of the signs. */
const unmarked = (text: string) => text.replaceAll('\\', '');

const linesOf = (text: string): string[] => trimmedLines(unmarked(text)).filter(Boolean);

const signsIn = (lines: readonly string[]): number => lines.join('').match(/\p{P}/gu)?.length ?? 0;

/** Whether the lines that all three texts have stand in `now` as they did before their author put them in another order. */
function isPutInOldOrder(before: string, text: string, now: string): boolean {
  const texts = [before, text, now].map(linesOf);
  const isCommon = (line: string) => texts.every((lines) => lines.includes(line));
  const [old, own, left] = texts.map((lines) => lines.filter(isCommon).join('\n'));
  return left === old && old !== own;
}

/** Whether a request names these words, and with them what is to become of them. Most quote a sentence only to point at it. */
function isAskedFor(request: string, words: string, verbs: RegExp): boolean {
  const told = words.trim().replace(/\p{P}$/u, '');
  const at = told.length > 2 ? request.indexOf(told) : -1;
  const around =
    request.slice(Math.max(0, at - 8), at) + request.slice(at + told.length).slice(0, 8);
  return at >= 0 && verbs.test(around);
}

const TAKE_OUT = /删|去掉|拿掉|划掉|不要/;
const BRING_BACK = /加回|放回|补回|找回|恢复|还原/;

/** A text with those of the changes since then that a request wants to have undone: by it, the agent knows them. */
function withAsked(before: string, text: string, request: string): string {
  let known = before;
  for (const { from, to, insert } of changedSentences(before, text).toReversed()) {
    const isAsked = insert
      ? !before.includes(insert.trim()) && isAskedFor(request, insert, TAKE_OUT)
      : isAskedFor(request, before.slice(from, to), BRING_BACK);
    if (isAsked) known = known.slice(0, from) + insert + known.slice(to);
  }
  return known;
}

/** Letters and marks of a text, and not of the command around it. */
const OF_TEXT = /[\p{Script=Han}，。！？；：、…—“”‘’「」『』]/u;

/** Whether a call names a line to do something to it. A chapter that it writes may have the same line in another place. */
function isNamedIn(call: string, line: string): boolean {
  for (let at = call.indexOf(line); at >= 0; at = call.indexOf(line, at + 1)) {
    const [before = '', after = ''] = [call[at - 1], call[at + line.length]];
    // Of a break between two lines, the letter is left.
    const isWritten = before === 'n' && /[nr]/.test(after);
    if (!isWritten && !OF_TEXT.test(before) && !OF_TEXT.test(after)) return true;
  }
  return false;
}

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

  const isUnread = (line: string) =>
    [...documents.values()].some(({ unread }) => unread?.has(line));

  /**
   * Whether the last of the texts that stood in a document lacks unread words, or has again what was deleted. What it holds
   * of them is unread still.
   */
  function lacksUnread(known: Known, whole: readonly string[], isOwn: boolean): boolean {
    const { unread = new Set(), deleted, earlier, saved } = known;
    const [now = [], last = [], ...texts] = whole.map(linesOf).reverse();
    // Where a file was gone for a while, its text may have gone on elsewhere.
    const found = last.length > 0 ? last : linesOf(saved?.text ?? '');
    const older = new Set([found, ...texts].flat());
    const isKnown = (line: string) => said.includes(line) || isUnread(line);
    const isMade = (line: string) => isOwn && !older.has(line) && !isKnown(line);
    const { asRead = '', text = '' } = saved ?? {};
    // A chapter may be written anew altogether: then none of its old words have a place.
    const sentences = () => found.slice(1).flatMap((line) => line.split(/[。！？]/));
    const isOther = () =>
      !sentences().some((one) => one.length > 2 && now.slice(1).some((line) => line.includes(one)));
    // Whoever moves a document, or goes by its text as it is now, takes out on purpose what stood there before it began.
    const isSaid = () => now.length > 0 && now.every(isKnown);
    const isFromMemory = earlier !== undefined && isOwn && isSaid() && !isOther();
    // Who is asked to bring a paragraph back changes nothing else.
    const isNew = (line: string) => !older.has(line) && !deleted?.has(line);
    const isBack = isOwn && now.some((line) => deleted?.has(line));
    const isWanted = earlier && !(isFromMemory && now.some(isNew));
    const isMovedBack = () =>
      isOwn && isSaid() && isPutInOldOrder(asRead, text, whole.at(-1) ?? '');
    let isLeftOut = !isWanted && (isBack || isMovedBack());
    const isMissed = (line: string) => unread.has(line) && (isFromMemory || !earlier?.has(line));
    const still = new Set(unread);
    const changes = diffIndices(found, now);
    for (const { buffer1Content: were, buffer2Content: are } of changes) {
      if (!were.some((line) => unread.has(line))) continue;
      // Another name leaves all signs between the words. A command that was given an older copy lacks some.
      const isLost = !are.some(isMade) || signsIn(are) < signsIn(were);
      if (isLost && were.some(isMissed)) isLeftOut = true;
      const isEarlier = were.some((line) => earlier?.has(line));
      for (const line of are) {
        still.add(line);
        if (isEarlier) earlier?.add(line);
      }
    }
    // What stood in a file that is gone may come to another one.
    if (now.length > 0) known.unread = new Set(now.filter((line) => still.has(line)));
    return isLeftOut;
  }

  /** Its author has put one text in the place of another. */
  function save(known: Known, found: string, left: string): void {
    const { unread, deleted, isRead, saved: last } = known;
    const withoutUnread = () => last?.asRead && joinTexts(last.text, last.asRead, found);
    const asRead = isRead || !last ? found : withoutUnread();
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
  }

  /** What is unread of a document goes on in a file where this `text` stands now, of which `asRead` is the agent's own. */
  function goOn(known: Known, place: string, asRead: string, text: string): void {
    const present = documents.get(place);
    const there = present?.saved ? present : known;
    const { text: last = '', asRead: before = '' } = there.saved ?? {};
    const seen = there === known ? asRead : (joinTexts(last, before, asRead) ?? asRead);
    const lines = new Set(linesOf(seen));
    const own = linesOf(text).filter((line) => !lines.has(line));
    const deleted = new Set([...(there.deleted ?? []), ...(known.deleted ?? [])]);
    const words = { unread: new Set(own), deleted, saved: { text, asRead: seen, own } };
    documents.set(place, Object.assign(there, words, { isRead: false }));
    leftOut.set(place, false);
  }

  /** The files in which a document stands by now, and whether it has come to any of them since the last look. */
  function findPlaces(path: string, known: Known, texts: Texts, isNew: (path: string) => boolean) {
    const { text, asRead } = known.saved ?? {};
    const here = texts.get(path);
    const aside = [...documents].find(
      ([other, one]) => one === known && other !== path && texts.get(other) !== undefined,
    )?.[0];
    if (aside !== undefined && here === undefined) return { places: [aside], isMoved: false };
    // Its agent had only put it aside, and writes it anew now.
    if (aside !== undefined && isNew(path)) {
      documents.delete(aside);
      return { places: [path], isMoved: true };
    }
    // Of a long night's many files, only those can hold something that have come since the last look.
    const others = [...texts].filter(([other]) => other !== path && (isNew(path) || isNew(other)));
    if (here !== undefined) {
      // A part holds what is missing here. A copy has all, and many notes have the same headings.
      const isPart = (now?: string) =>
        isMostlyIn(now, asRead) && !isMostlyIn(now, here) && !isMostlyIn(here, now);
      const parts = others.filter(([, now]) => isPart(now));
      return { places: [path, ...parts.map(([part]) => part)], isMoved: parts.length > 0 };
    }
    const places = others.filter(([, now]) => isMostlyIn(asRead, now) || isMostlyIn(now, asRead));
    // Many put a copy aside before they write a chapter anew.
    const written = places.filter(([, now]) => now !== text);
    const found = written.length > 0 ? written : places;
    return { places: found.map(([place]) => place), isMoved: found.length > 0 };
  }

  return {
    onCalls(calls: string): void {
      const text = unmarked(calls);
      said += text;
      saying = text;
      // What it takes out by name, it knows.
      for (const known of documents.values()) {
        known.unread &&= new Set([...known.unread].filter((line) => !isNamedIn(text, line)));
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
     * Since its last answer, its author has gone on from a text that it knows. What their `request` wants to have undone, it knows.
     */
    onWrittenBefore(path: string, before: string, text: string, request: string): void {
      // What it has just left out is not there to be known.
      if (leftOut.get(path)) return;
      const asRead = withAsked(before, text, request);
      const [lines, now] = [new Set(linesOf(asRead)), new Set(linesOf(text))];
      const own = linesOf(text).filter((line) => !lines.has(line));
      const deleted = new Set([...lines].filter((line) => !now.has(line)));
      const words = { unread: new Set(own), earlier: new Set(own), deleted };
      Object.assign(at(path), words, { saved: { text, asRead, own } });
      leftOut.set(path, false);
    },
    /** A file has another name now. */
    onMoved: (path: string, to: string): void => void documents.set(to, at(path)),
    /** What was saved there last, and the text that it began with for the agent. */
    savedWords: (path: string) => documents.get(path)?.saved,
    onOthers: (path: string): void => void Object.assign(at(path), { isChanged: true }),
    isPartlyUnseen: (path: string): boolean => documents.get(path)?.isChanged === true,
    onSaved(path: string, found: string, left: string): void {
      save(at(path), found, left);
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
      const { unread, deleted, saved } = known;
      const isAsRead = !saved?.asRead || saved.asRead === saved.text;
      if (!unread || !deleted || (isAsRead && unread.size + deleted.size === 0)) return;
      const whole = allTexts();
      const now = linesOf(whole.at(-1) ?? '');
      // A command may divide a chapter or give it another number: its author's words go along. Who writes it anew says it.
      const missing = saved?.own.filter((line) => !now.includes(line)) ?? [];
      if (isOwn && missing.length > 0 && !now.every((line) => saying.includes(line))) {
        const there = new Set(beside().flatMap(linesOf));
        if (missing.every((line) => there.has(line))) return;
      }
      if (lacksUnread(known, whole, isOwn)) leftOut.set(path, saved?.asRead || true);
    },
    /**
     * What an agent has left out belongs into its text all the same, wherever that lies by now: it may have given the
     * document another name, joined it to another or divided it. Of the files that it has written, `texts` are those that
     * stand there, and nothing where one is gone. Answers what should stand there instead.
     */
    putBack(texts: Texts, isNew: (path: string) => boolean): ReadonlyMap<string, string> {
      const next = new Map<string, string>();
      const isThere = ([path]: readonly [string, Known]) => texts.get(path) !== undefined;
      // What has come from other files finds each text whole.
      const order = [...documents].sort(
        (one, other) => Number(isThere(other)) - Number(isThere(one)),
      );
      for (const [path, known] of order) {
        const { text = '', asRead } = known.saved ?? {};
        if (!asRead || !texts.has(path) || texts.get(path) === text) continue;
        const { places, isMoved } = findPlaces(path, known, texts, isNew);
        const [first = path] = places;
        const isGone = texts.get(path) === undefined;
        if (places.length > 0 && isGone) leftOut.set(path, false);
        const there = places.map((place) => next.get(place) ?? texts.get(place) ?? '');
        const isLeftOut =
          (!isGone && typeof leftOut.get(path) === 'string') ||
          (isMoved && lacksUnread({ ...known }, [text, there.join('\n')], true));
        if (!isMoved && !isLeftOut) continue;
        // What has come along by itself, the agent has not read either.
        const all = isLeftOut ? joinEach(asRead, text, there) : there;
        const read = isLeftOut ? there : (joinEach(text, asRead, there) ?? there);
        // What is missing may have its place in a part that is yet to come.
        if (!isMoved && all?.[0] === there[0]) {
          leftOut.set(path, false);
          continue;
        }
        for (const [index, place] of places.entries()) {
          const now = all?.[index];
          const isPart = places.length > 1 && place !== path;
          if (now !== undefined) goOn(isPart ? { ...known } : known, place, read[index] ?? '', now);
          if (now !== undefined) next.set(place, now);
        }
        // Its author settles that, wherever it lies.
        if (!all) for (const place of places) leftOut.set(place, asRead);
        if (!all && !documents.get(first)?.saved) documents.set(first, known);
        // Written anew where it was, it is that document again.
        if (isGone && documents.get(first) !== known) documents.delete(path);
      }
      return next;
    },
  };
}

type Texts = ReadonlyMap<string, string | undefined>;

/** A text with what its author has written, in one file or in several. */
function joinEach(before: string, own: string, texts: readonly string[]) {
  const [first = '', ...others] = texts;
  const parts = others.length > 0 ? joinParts(before, own, texts) : undefined;
  const joined = parts ? undefined : joinTexts(before, own, first);
  return parts ?? (joined === undefined ? undefined : [joined, ...others]);
}
