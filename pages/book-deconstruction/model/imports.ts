import { REFERENCE_FOLDER } from '../../../shared/wordCounts';
import type { DeconstructionRecord, ReferenceImportRecord } from './records';
import { SAMPLE_PAGES } from './samplePages';

const TITLE_LENGTH = 60;
// biome-ignore lint/suspicious/noControlCharactersInRegex: no system takes them in a name.
const FORBIDDEN = /[<>:"/\\|?*\u0000-\u001f]/g;

/** What a deconstruction hands over: the folders of its modules and the files beside them. */
const DELIVERED: ReadonlySet<string> = new Set([
  ...SAMPLE_PAGES.map(([path]) => path.split('/')[0] ?? path),
  '索引.md',
  'CHANGELOG.md',
  '_meta',
  '_log',
]);

const isDelivered = (path: string): boolean => {
  const parts = path.split('/');
  return DELIVERED.has(parts[0] ?? '') && !parts.includes('..');
};

const safeTitle = (title: string): string =>
  title
    .replace(FORBIDDEN, '_')
    .replace(/(?<![. ])[. ]+$/, '')
    .slice(0, TITLE_LENGTH) || '未命名书籍';

export function buildImportRecord(
  { id: recordId, bookId, bookTitle }: DeconstructionRecord,
  project: { readonly id: string; readonly name: string },
  paths: readonly string[],
  id: string,
  importedAt: string,
): ReferenceImportRecord {
  const filePaths = [...new Set(paths.filter(isDelivered))];
  if (filePaths.length === 0) throw new Error('至少选择一个拆书文件');
  return {
    id,
    projectId: project.id,
    projectName: project.name,
    bookId,
    recordId,
    filePaths,
    folder: `${REFERENCE_FOLDER}/${safeTitle(bookTitle)}/${id}`,
    importedAt,
    replacesImportId: null,
  };
}
