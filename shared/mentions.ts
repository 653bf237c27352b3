import { baseName } from './paths';
import type { RunReference } from './records/run';

/** What follows the "@" when it names a book of the AI library instead of a file. */
export const LIBRARY_MENTION_PREFIX = '图书馆/';

/** Marks a reference that stands in the message's text, so that editing the text rebuilds it. */
export const INLINE_REFERENCE_ID = 'queue:inline';

/** `/name` words that the workbench answers itself: they never name a skill. */
const RESERVED_DIRECTIVES: ReadonlySet<string> = new Set(['goal']);

export const isReservedSlashDirective = (name: string): boolean => RESERVED_DIRECTIVES.has(name);

/** One "@" or "/" token of a message. */
export interface Mention {
  readonly kind: 'file' | 'library' | 'directive';
  /** Where the token stands in the text, its sign included. */
  readonly start: number;
  readonly end: number;
  /** The path, the book's title, or the directive with its source folder. */
  readonly value: string;
}

/**
 * Names have letters of every script. Keys have plain ones, but for one of the built-in skills, so that
 * Chinese words may follow them at once. What goes on with "/" or "." is a path.
 */
const DIRECTIVE =
  /^(?:(?:builtin|community|local|user)\/(?:去AI味|[\w-]+)(?![\w\-/.])|goal(?=\p{Script=Han})|[\p{L}\p{N}_-]+(?![\p{L}\p{N}_\-/.]))/u;

/** "正文" is no mention of the folder when the text goes on as "正文/第9章.md". */
const GOES_ON_AS_PATH = /^(?:[/\\A-Za-z0-9_-]|\.[A-Za-z0-9])/;

function longestKnownPath(rest: string, paths: readonly string[]): string | undefined {
  let longest: string | undefined;
  for (const path of paths) {
    const isBetter = path.length > (longest?.length ?? 0) && rest.startsWith(path);
    if (isBetter && !GOES_ON_AS_PATH.test(rest.slice(path.length))) longest = path;
  }
  return longest;
}

/** An unknown path ends at white space or where a clause ends, and must look like a path. */
function likelyPath(rest: string): string | undefined {
  const [run = ''] = /^[^\s，。；：！？、]*/.exec(rest) ?? [];
  return run.includes('/') || /\.[A-Za-z0-9]+$/.test(run) ? run : undefined;
}

function mentionAt(text: string, start: number, paths: readonly string[]): Mention | undefined {
  const rest = text.slice(start + 1);
  const beginsWord = !/\S/.test(text[start - 1] ?? '');
  const mention = (kind: Mention['kind'], value: string, length = value.length): Mention => ({
    kind,
    start,
    end: start + 1 + length,
    value,
  });
  if (text[start] === '/') {
    const directive = DIRECTIVE.exec(rest)?.[0];
    return directive && (beginsWord || directive.includes('/'))
      ? mention('directive', directive)
      : undefined;
  }
  if (rest.startsWith(LIBRARY_MENTION_PREFIX)) {
    const title = /^[^\s（()）]*/.exec(rest.slice(LIBRARY_MENTION_PREFIX.length))?.[0] ?? '';
    return mention('library', title, LIBRARY_MENTION_PREFIX.length + title.length);
  }
  const path = longestKnownPath(rest, paths) ?? (beginsWord ? likelyPath(rest) : undefined);
  return path === undefined ? undefined : mention('file', path);
}

/**
 * The tokens of a message, in order. A sign counts at the start of the text or after white space; right
 * behind other words only what is known counts, such as a key or a path of the project. Those paths
 * decide where a file token ends, since names may hold blanks.
 */
export function findMentions(text: string, projectPaths: readonly string[] = []): Mention[] {
  const mentions: Mention[] = [];
  let end = 0;
  for (const { index } of text.matchAll(/(?<![\w./\\:~@-])[@/]/g)) {
    if (index < end) continue;
    const mention = mentionAt(text, index, projectPaths);
    if (!mention) continue;
    mentions.push(mention);
    end = mention.end;
  }
  return mentions;
}

/** The files that a message names, as references that an edit of the text rebuilds. */
export function fileReferencesFromInstruction(
  instruction: string,
  projectPaths: readonly string[],
): RunReference[] {
  return findMentions(instruction, projectPaths)
    .filter(({ kind }) => kind === 'file')
    .map(({ value }) => ({
      id: INLINE_REFERENCE_ID,
      kind: 'file',
      label: value,
      path: value,
      ...(!projectPaths.includes(value) && { isGuess: true }),
    }));
}

/** The skills that a message asks for, each once. */
export function skillNamesFromInstruction(instruction: string): string[] {
  const names = findMentions(instruction)
    .filter(({ kind, value }) => kind === 'directive' && !isReservedSlashDirective(value))
    .map(({ value }) => value);
  return [...new Set(names)];
}

/**
 * The message as a list can show it: keys tell the workbench of a skill, and its reader nothing. Of a file only
 * the name tells chapters apart.
 */
export const withoutSkillKeys = (instruction: string, projectPaths?: readonly string[]): string =>
  findMentions(instruction, projectPaths)
    .filter(({ kind, value }) => kind !== 'library' && value.includes('/'))
    .toReversed()
    .reduce((text, { kind, value, start, end }) => {
      const name = kind === 'file' ? baseName(value) : '';
      return text.slice(0, start) + name + text.slice(end);
    }, instruction);
