import { groupBy } from '../../../shared/groupBy';
import { inOneLine } from '../../../shared/paths';

const MOST_FOLDERS = 12;

const folderOf = (path: string): string =>
  inOneLine(path.slice(0, Math.max(0, path.lastIndexOf('/'))));

/** How many of them lie in which folder. */
function listFolders(paths: readonly string[]): string[] {
  const folders = [...groupBy(paths, folderOf)].map(
    ([folder, files]) => `- ${folder || '.'} (${files.length})`,
  );
  const others = folders.length - MOST_FOLDERS;
  return [...folders.slice(0, MOST_FOLDERS), ...(others > 0 ? [`- ${others} other folders`] : [])];
}

/** The commands there are set to UTF-8: they make other signs of these texts, and would write them back so. */
const IN_POWERSHELL =
  " In PowerShell, Get-Content and Set-Content would spoil them: use [IO.File]::ReadAllText and [IO.File]::WriteAllText with whole paths and [Text.Encoding]::GetEncoding('GB18030').";

/**
 * Old manuscripts come from editors that wrote Chinese in the system's own encoding. No search of the agent finds
 * a word in them, and it would answer that there is none, or that a name is changed in the whole book.
 */
export function describeOtherEncodings(
  paths: readonly string[],
  platform = process.platform,
): string {
  if (paths.length === 0) return '';
  return [
    'Some documents of this work are not in UTF-8, but mostly in GB18030. A plain search finds no Chinese word in them, and apply_patch cannot change them. How many lie in which folder:',
    ...listFolders(paths),
    `Before you say that something stands nowhere, or is changed everywhere, search these as well: \`rg -E gb18030\`. Whatever you change in one, keep the rest of it and its encoding.${platform === 'win32' ? IN_POWERSHELL : ''}`,
  ].join('\n');
}

/** A long work may have begun in the other writing: there, its hero has another name to every search. */
export function describeTraditional(paths: readonly string[]): string {
  if (paths.length === 0) return '';
  return [
    'Some documents of this work are in traditional characters, and the others in simplified ones: a search for 赵 does not find 趙. How many in traditional characters lie in which folder:',
    ...listFolders(paths),
    'Before you say that something stands nowhere, or is changed everywhere, search in both writings. Whatever you change in a document, write it as the rest of it is written.',
  ].join('\n');
}
