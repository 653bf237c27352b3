import { resolve } from 'node:path';
import { isInside, toProjectRelative } from '../../disk/projectPaths';
import { describeWorkFiles } from '../../disk/workFiles';
import { unwrapShellCommand } from './shellCommand';

const READ_COMMANDS: ReadonlySet<string> = new Set([
  'get-content',
  'gc',
  'cat',
  'type',
  'head',
  'tail',
  'less',
  'more',
  'findstr',
  'select-string',
  'rg',
  'sed',
]);
const PATH_OPTIONS: ReadonlySet<string> = new Set(['-literalpath', '-path']);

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
  if (!READ_COMMANDS.has(command)) return [];
  const named = words.filter((_, i) => PATH_OPTIONS.has(words[i - 1]?.toLowerCase() ?? ''));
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
