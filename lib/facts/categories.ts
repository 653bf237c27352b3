import { mapWithConcurrency } from '../../shared/concurrency';
import type { SceneDefinition } from '../../shared/scenes';
import { pageFolder } from '../archive/documentsOfPages';
import { type CountedFile, MAX_READ_CONCURRENCY, type ReadText } from './countedFiles';

/** Categories of documents that have no page of their own. */
const NO_NAV_CATEGORIES = ['调研采风', '原始资料', '草稿'];

const MAX_PROBE_FILES = 50;
export const MAX_PROBE_BYTES = 256 * 1024;

export interface CategorySection {
  readonly id: string;
  readonly label: string;
  readonly state: 'missing' | 'ready' | 'partial' | 'inProgress';
  readonly filled: number;
  readonly missing: number;
}

interface CategoryProbe {
  readonly id: string;
  readonly label: string;
  readonly directory: string;
  /** Texts that a complete category holds. */
  readonly sections: readonly string[];
}

const categoryProbes = (scene: SceneDefinition): CategoryProbe[] => [
  ...scene.pages
    .filter(({ source, sourcePath }) => source === 'files' && sourcePath.trim() !== '')
    .map((page) => ({ ...page, directory: pageFolder(page) })),
  ...NO_NAV_CATEGORIES.map((name) => ({ id: name, label: name, directory: name, sections: [] })),
];

async function readHaystack(files: readonly CountedFile[], read: ReadText): Promise<string> {
  const texts = await mapWithConcurrency(
    files.slice(0, MAX_PROBE_FILES),
    MAX_READ_CONCURRENCY,
    async ({ relativePath, name }) => {
      const text = await read(relativePath, MAX_PROBE_BYTES);
      const title = name.replace(/\.[^.]*$/, '');
      return text === null ? title : `${title}\n${text}`;
    },
  );
  return texts.join('\n');
}

async function buildCategorySection(
  { id, label, directory, sections }: CategoryProbe,
  files: readonly CountedFile[],
  read: ReadText,
): Promise<CategorySection> {
  const own = files.filter(
    ({ kind, relativePath }) => kind !== 'state' && relativePath.split('/')[0] === directory,
  );
  if (own.length === 0) {
    return { id, label, state: 'missing', filled: 0, missing: sections.length };
  }
  if (sections.length === 0) return { id, label, state: 'ready', filled: 0, missing: 0 };
  const haystack = await readHaystack(own, read);
  const filled = sections.filter((section) => haystack.includes(section)).length;
  const missing = sections.length - filled;
  const state = missing === 0 ? 'ready' : filled * 2 < sections.length ? 'partial' : 'inProgress';
  return { id, label, state, filled, missing };
}

export const buildCategorySections = (
  scene: SceneDefinition,
  files: readonly CountedFile[],
  read: ReadText,
): Promise<CategorySection[]> =>
  mapWithConcurrency(categoryProbes(scene), 4, (probe) => buildCategorySection(probe, files, read));
