import { mapWithConcurrency } from '../../shared/concurrency';
import { simplified } from '../../shared/simplified';
import { MAX_PROBE_BYTES } from './categories';
import { type CountedFile, MAX_READ_CONCURRENCY, type ReadText } from './countedFiles';
import type { StateFileFields } from './stateFile';

const MAX_OUTLINES = 20;

export interface OverviewBook {
  readonly name: string;
  /** Where the name stands. */
  readonly sources: readonly string[];
  /** Whether these places disagree. */
  readonly conflict: boolean;
  readonly oneLine?: string;
  readonly genre?: string;
}

const comparableName = (name: string): string => name.replace(/[《》“”"'\s·・:：]/g, '');

/** The first line that says something, without the marks of headings and lists. */
function titleOf(text: string): string {
  const lines = text.split(/\r?\n/).map((line) =>
    line
      .replace(/^\s*#{1,6}\s+/, '')
      .replace(/^\s*[-*>]\s+/, '')
      .trim(),
  );
  return lines.find((line) => line !== '' && !/^[\s#*_>|\-—=]+$/.test(line)) ?? '';
}

export async function resolveBookName(
  projectName: string,
  files: readonly CountedFile[],
  read: ReadText,
  { bookName, oneLine, genre }: StateFileFields,
): Promise<OverviewBook> {
  const outlines = files
    .filter(({ name }) => simplified(name).includes('细纲'))
    .slice(0, MAX_OUTLINES);
  const titles = await mapWithConcurrency(
    outlines,
    MAX_READ_CONCURRENCY,
    async ({ relativePath }) => ({
      name: titleOf((await read(relativePath, MAX_PROBE_BYTES)) ?? ''),
      source: `${relativePath} 的首行标题`,
    }),
  );
  const candidates = [{ name: bookName ?? '', source: '状态.md 的 book_name' }, ...titles].filter(
    ({ name }) => comparableName(name) !== '',
  );
  const forms = new Set(candidates.map(({ name }) => comparableName(name)));
  return {
    name: candidates[0]?.name ?? projectName,
    sources: candidates.length > 0 ? candidates.map(({ source }) => source) : ['项目名'],
    conflict: forms.size > 1,
    oneLine,
    genre,
  };
}
