/** The task begins with rules as well. Behind them stands what the author has attached and written. */
const TASK_RULES = /^## Task Context\n[\s\S]*?\n(?=\nReferences:\n)/m;
/** Each section of the rules is a piece of its own, and so is each skill. */
const PIECE = /^(?=###? |--- |Project: )/m;

// Other messages of a user may stand in between: a summary, a picture, or that a turn was stopped.
const UNCHANGED = '[与上文相同的规则已省略]\n';
const OTHERS_UNCHANGED = '[与上文相同的行已省略]';
const SAID_BEFORE = '[与上文相同，已省略]';
const GONE = '[上文里的这些行已经没有]';

/** New in every turn. Whatever the agent gives, its tool knows the right one. */
const TOKEN = /parentRunToken exactly to: \S+/;

/** Behind the last piece of a section stands a blank line more. */
const wordsOf = (piece: string) => piece.replace(TOKEN, '').trimEnd();

const isSame = (piece: string, before: string): boolean =>
  piece === before || wordsOf(piece) === wordsOf(before);

/** Whether every line can be understood by itself. */
const isList = (lines: readonly string[]) => lines.every((line) => /^(?:- | {2}|$)/.test(line));

/** Of a list that has changed, such as the map of a work, what is new in it and what is gone. */
function shortenList(text: string, before: string): string {
  const [heading, ...lines] = text.split('\n');
  const [, ...oldLines] = before.split('\n');
  if (!isList(lines)) return text;
  const [present, known] = [new Set(lines), new Set(oldLines)];
  const fresh = lines.filter((line) => !known.has(line));
  const gone = oldLines.filter((line) => !present.has(line));
  const told = [`${heading} ${OTHERS_UNCHANGED}`, ...fresh];
  if (gone.length > 0) told.push(GONE, ...gone);
  const shorter = `${told.join('\n')}\n`;
  return shorter.length < text.length ? shorter : text;
}

/** What the author has attached lies between these lines of the task. */
const ATTACHED = '\nReferenced content:\n';
const ATTACHED_END =
  /\n\n(?:## (?:Conversation history|Files that others have changed) |\nUser instruction:\n)/;
const BETWEEN = '\n\n---\n\n';
const NEXT = /\n\n---\n\n(?=(?:File|External file|Directory|Reference|Selection|Image) )/;
const FILE = /^(?:File @|External file ).*\n/;
const SAME_FILE = '[与上次附上时相同，已省略]';

/** The task without the files that are as they were when they were last attached. */
function shortenFiles(task: string, lastAttached: Map<string, string>): string {
  const begin = task.indexOf(ATTACHED) + ATTACHED.length;
  if (begin < ATTACHED.length) return task;
  const attached = task.slice(begin).split(ATTACHED_END, 1).join('');
  const told = attached.split(NEXT).map((file) => {
    const [name] = FILE.exec(file) ?? [];
    if (!name) return file;
    const isKnown = lastAttached.get(name) === file;
    lastAttached.set(name, file);
    const shorter = name + SAME_FILE;
    return isKnown && shorter.length < file.length ? shorter : file;
  });
  return task.slice(0, begin) + told.join(BETWEEN) + task.slice(begin + attached.length);
}

/** What the agent's thread has missed. It grows with each message that fails, as on a train. */
const MISSED = /(?<=\n## Conversation history .*\n)[\s\S]*?(?=\n---\n\nUser instruction:)/;

/**
 * Every message of an author comes with all the rules of the workbench, and every request replays the
 * whole thread. Takes the author's messages in their order, and leaves out of each what those before it
 * in the same request have said word for word: pieces whose heading last stood over the same text, lines
 * of a list, and files that are attached once more as they were. Nothing depends on what comes later, so
 * that a request begins as the one before it and its service need not read that anew.
 */
export function createRuleShortener(): (message: string) => string {
  const lastSaid = new Map<string, readonly string[]>();
  const lastAttached = new Map<string, string>();
  let lastHeadings: readonly string[] = [];
  let missed = '';
  const shortenMissed = (text: string) => {
    const known = missed;
    missed = text;
    return known && text.startsWith(known) ? SAID_BEFORE + text.slice(known.length) : text;
  };
  return (message) => {
    const task = TASK_RULES.exec(message);
    if (!task) return message;
    const end = task.index + task[0].length;
    const said = new Map<string, string[]>();
    const told: string[] = [];
    for (const piece of message.slice(0, end).split(PIECE)) {
      const [heading = ''] = piece.split('\n', 1);
      // Two skills may both bring a piece with this heading.
      const siblings = said.get(heading) ?? [];
      said.set(heading, siblings);
      const before = lastSaid.get(heading)?.[siblings.length];
      siblings.push(piece);
      if (before === undefined) told.push(piece);
      else if (!isSame(piece, before)) told.push(shortenList(piece, before));
      else if (!lastHeadings.includes(heading)) told.push(`${heading} ${SAID_BEFORE}\n`);
      else if (told.at(-1) !== UNCHANGED) told.push(UNCHANGED);
    }
    const gone = lastHeadings.filter((heading) => !said.has(heading));
    if (gone.length > 0) told.push([GONE, ...gone, ''].join('\n'));
    for (const [heading, texts] of said) lastSaid.set(heading, texts);
    lastHeadings = [...said.keys()];
    const shorter = shortenFiles(message.slice(end), lastAttached);
    return told.join('') + shorter.replace(MISSED, shortenMissed);
  };
}
