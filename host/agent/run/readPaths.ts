import { resolve } from 'node:path';
import { isRecord, type JsonRecord, parseJson, rawTextOf } from '../../../shared/jsonValues';
import { normalizeRelativeProjectPathForComparison } from '../../../shared/paths';
import { isInside, toProjectRelative } from '../../disk/projectPaths';
import { describeWorkFiles } from '../../disk/workFiles';
import { unwrapShellCommand } from './shellCommand';

const READ_COMMANDS =
  /^(?:get-content|gc|cat|nl|type|head|tail|less|more|findstr|select-string|rg|sed)$/;
const PATH_OPTIONS = /^-(?:literal)?path$/i;

/** Plainer than a shell: on Windows a backslash belongs to the path. */
const wordsOf = (segment: string) =>
  [...segment.matchAll(/(?:"[^"]*(?:"|$)|'[^']*(?:'|$)|[^\s"'])+/g)]
    .map(([word]) => word)
    // What stands behind ">" is written.
    .filter((_, i, words) => !/^\d?>>?$/.test(words[i - 1] ?? ''))
    .map((word) => word.replace(/"([^"]*)(?:"|$)|'([^']*)(?:'|$)/g, '$1$2'));

function candidatesOf(segment: string): string[] {
  const [first = '', ...words] = wordsOf(segment);
  const command = first.toLowerCase();
  if (!READ_COMMANDS.test(command)) return [];
  const named = words.filter((_, i) => PATH_OPTIONS.test(words[i - 1] ?? ''));
  const plain = words.filter((word) => !word.startsWith('-'));
  switch (command) {
    case 'select-string':
      return named;
    case 'findstr':
      return [...named, ...plain.filter((word) => !word.startsWith('/')).slice(1)];
    case 'sed':
      return words.includes('-n') ? plain.slice(1) : [];
    case 'rg':
      return plain.slice(1);
    case 'head':
    case 'tail':
      return [...named, ...plain.filter((word) => !/^\d+$/.test(word))];
    default:
      return [...named, ...plain];
  }
}

/** What a shell command seems to read, as it is written there. */
export function readCommandPaths(command: string): string[] {
  const candidates = unwrapShellCommand(command)
    .split(/\r?\n|;|&&|\|\|?/)
    .flatMap((segment) => candidatesOf(segment.trim()))
    .map((path) => path.replace(/^["']/, '').replace(/["']$/, '').trim())
    .filter((path) => path && !/^\$|[><*?]|^https?:/i.test(path));
  return [...new Set(candidates)];
}

const READER = String.raw`cat|head|tail|nl|wc|cut|ls|find|grep|rg|diff|cd|pwd|echo|type|dir|findstr|gc|gci|get-content|get-childitem|select-string|measure-object|sed -n '?[\d,$]+p'?`;
/** Nothing by which a shell, or one of these programs, does more than to read. */
const WORD = String.raw`[ \t]+(?:'[^']*'|"[^"\\(\x60]*"|\\(?!['"])|[^\s'"\\(){}\x60<>&|;])+`;
const ONLY_READS = new RegExp(
  String.raw`^(?!.*-(?:-pre|delete|exec|ok|fprint|fls))(?:[\s|;]*(?:${READER})(?:${WORD}|[ \t]+2>(?:&1|/dev/null))*[^\S\n]*(?=$|&&|[|;\n])(?:&&)?)+[\s|;]*$`,
  'is',
);

/** Whether a command writes to no file for certain. */
export const onlyReads = (command: string): boolean =>
  ONLY_READS.test(unwrapShellCommand(command).trim());

/** What is typed for a command is written by that command. */
const HARMLESS_TOOL = /^(?:update_plan|view_image|write_stdin)$/;
const PATCHED = /^\s*\*\*\* (?:(?:Add|Update|Delete) File|Move to):(.+)$/gm;

/** The places of the files that a patch names, which some models give to the shell; none for any other call. */
export function placesInPatch({ input, arguments: args }: JsonRecord, folder: string): string[] {
  const call = parseJson(rawTextOf(args));
  const patch = rawTextOf(isRecord(call) ? call.cmd : input);
  return Array.from(patch.matchAll(PATCHED), ([, path = '']) => resolve(folder, path.trim()));
}

/** The files that tool calls may write to; tools of the workbench tell of theirs. */
export function reachOf(calls: readonly JsonRecord[], folder: string): Set<string> | undefined {
  for (const { name, namespace, input, arguments: args } of calls) {
    if (namespace || HARMLESS_TOOL.test(`${name}`)) continue;
    const call = parseJson(rawTextOf(args));
    const isPatch = name === 'apply_patch' && typeof input === 'string';
    if (!isPatch && !(isRecord(call) && onlyReads(rawTextOf(call.cmd)))) return undefined;
  }
  const places = calls.flatMap((call) => placesInPatch(call, folder));
  // The folder may have another name as well.
  if (!places.every((place) => isInside(folder, place))) return undefined;
  const names = places.map((place) => toProjectRelative(folder, place));
  return new Set(names.map(normalizeRelativeProjectPathForComparison));
}

/** Those of the candidates that are files of the project, relative to its folder. */
export async function existingProjectReadPaths(
  candidates: readonly string[],
  folder: string,
): Promise<string[]> {
  const paths = candidates
    .map((candidate) => resolve(folder, candidate))
    .filter((path) => isInside(folder, path))
    .map((path) => toProjectRelative(folder, path));
  const found = await describeWorkFiles(folder, paths);
  return [...new Set(paths.filter((_, index) => found[index]?.isFile))];
}
