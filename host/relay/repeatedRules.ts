/** The author's own words begin here. */
const TASK = /^## Task Context$/m;
const UNCHANGED = '[与上一条用户消息相同，已省略]';
const OTHERS_UNCHANGED = '[与上一条用户消息相同的行已省略]';
const GONE = '[上一条用户消息里的这些行已经没有]';
/** Tokens are new in every turn, in rules that stay the same. */
const TOKEN = /[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}/g;

const STEP = 512;

/** For how many characters two texts go on alike from these places. */
function alikeFor(text: string, here: number, other: string, there: number): number {
  let length = 0;
  const piece = (whole: string, place: number) =>
    whole.slice(place + length, place + length + STEP);
  while (here + length < text.length && piece(text, here) === piece(other, there)) length += STEP;
  while (text.charCodeAt(here + length) === other.charCodeAt(there + length)) length += 1;
  return Math.min(length, text.length - here);
}

/** Where the line begins and ends that holds this place. */
function lineAround(text: string, place: number): readonly [number, number] {
  const end = text.indexOf('\n', place);
  return [text.slice(0, place).lastIndexOf('\n') + 1, end === -1 ? text.length : end];
}

/**
 * The lines in which a text brings a new token; undefined when more than that is new. Every request
 * compares the rules of all earlier messages again: nothing but the lines that differ is taken apart.
 */
function newTokens(text: string, before = ''): string | undefined {
  let fresh = '';
  let [here, there] = [0, 0];
  while (true) {
    const alike = alikeFor(text, here, before, there);
    here += alike;
    there += alike;
    if (here === text.length && there === before.length) return fresh;
    const [start, end] = lineAround(text, here);
    const [oldStart, oldEnd] = lineAround(before, there);
    const line = text.slice(start, end);
    const known = before.slice(oldStart, oldEnd);
    // Behind the last line of only one of them, the other goes on.
    if (text[end] !== before[oldEnd]) return undefined;
    if (line.replace(TOKEN, '') !== known.replace(TOKEN, '')) return undefined;
    fresh += `${line}\n`;
    [here, there] = [end, oldEnd];
  }
}

const shorten = (title: string, text: string, before?: string): string => {
  const tokens = newTokens(text, before);
  return tokens === undefined ? text : `${title}${UNCHANGED}\n${tokens}`;
};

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

function shortenPiece(heading: string, piece: string, before?: string): string {
  const shorter = shorten(`${heading} `, piece, before);
  return shorter === piece && before !== undefined ? shortenList(piece, before) : shorter;
}

/** A skill that the agent may open. Each one that an author names changes the rules around their list. */
const OFFERED_SKILL = /^--- available skill: [\s\S]*?(?=^--- available skill: |^#|(?![\s\S]))/gm;
const SAME_SKILLS = '[与上一条用户消息相同的 Skill 已省略]';

/** The rules without the skills that were on offer in the message before. */
function shortenSkills(
  rules: string,
  offered: readonly string[],
  known: readonly string[],
): string {
  const gone = known
    .filter((skill) => !offered.includes(skill))
    .map((skill) => skill.split('\n')[0]);
  const changes = gone.length > 0 ? `${GONE}\n${gone.join('\n')}\n` : '';
  let told = `${SAME_SKILLS}\n${changes}\n`;
  return rules.replace(OFFERED_SKILL, (skill) => {
    if (!known.includes(skill)) return skill;
    const first = told;
    told = '';
    return first;
  });
}

/** What every task begins with, before it names the work. */
const TASK_RULES = /^## Task Context\n[\s\S]*?(?=^Project: )/m;

/** What the author has attached lies between these lines of the task. */
const ATTACHED = '\nReferenced content:\n';
const ATTACHED_END = /\n\n(?:## Conversation history |\nUser instruction:\n)/;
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

/**
 * Every message of an author comes with all the rules of the workbench, and every request replays the
 * whole thread. Takes the author's messages in their order, and leaves out of each what the one before
 * it said word for word: all the rules, the pieces whose heading last stood over the same text, or the
 * lines of a list; and the files that are attached once more as they were. Nothing depends on what comes
 * later, so that a request begins as the one before it and its service need not read that anew.
 */
export function createRuleShortener(): (message: string) => string {
  const lastSaid = new Map<string, readonly string[]>();
  const lastAttached = new Map<string, string>();
  let lastRules: string | undefined;
  let lastSkills: readonly string[] = [];
  let lastTaskRules: string | undefined;
  return (message) => {
    const end = message.search(TASK);
    if (end === -1) return message;
    const rules = message.slice(0, end);
    const said = new Map<string, string[]>();
    const pieces = rules.split(/^(?=###? )/m).map((piece) => {
      const [heading = ''] = piece.split('\n', 1);
      // Two skills may both bring a piece with this heading.
      const siblings = said.get(heading) ?? [];
      said.set(heading, siblings);
      const place = siblings.push(piece) - 1;
      return shortenPiece(heading, piece, lastSaid.get(heading)?.[place]);
    });
    const whole = shorten('', rules, lastRules);
    for (const [heading, texts] of said) lastSaid.set(heading, texts);
    lastRules = rules;
    const skills = rules.match(OFFERED_SKILL) ?? [];
    const told = whole === rules ? shortenSkills(pieces.join(''), skills, lastSkills) : whole;
    lastSkills = skills;
    const task = shortenFiles(message.slice(end), lastAttached);
    const [taskRules] = TASK_RULES.exec(task) ?? [];
    const isKnown = taskRules !== undefined && taskRules === lastTaskRules;
    lastTaskRules = taskRules;
    return told + (isKnown ? task.replace(taskRules, `## Task Context ${UNCHANGED}\n`) : task);
  };
}
