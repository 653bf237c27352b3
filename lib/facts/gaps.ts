import { mapWithConcurrency } from '../../shared/concurrency';
import type { ProjectFacts } from '../../shared/records/facts';
import type { SceneDefinition, ScenePage } from '../../shared/scenes';
import { pageFolder } from '../archive/documentsOfPages';
import { type CountedFile, MAX_READ_CONCURRENCY, type ReadText } from './countedFiles';

const MAX_PROBE_FILES = 50;
const MAX_PROBE_BYTES = 256 * 1024;
const GAP_MIN_MISSING = 3;

/** Which pages lack several of the sections that the author has named for them in a file of their own. */
export async function findGaps(
  { pages }: SceneDefinition,
  files: readonly CountedFile[],
  read: ReadText,
): Promise<ProjectFacts['gaps']> {
  const missingIn = async (page: ScenePage): Promise<number> => {
    const folder = pageFolder(page);
    if (!folder || page.sections.length < GAP_MIN_MISSING) return 0;
    const own = files.filter(
      ({ kind, relativePath }) => kind !== 'state' && relativePath.split('/')[0] === folder,
    );
    const texts = await mapWithConcurrency(
      own.slice(0, MAX_PROBE_FILES),
      MAX_READ_CONCURRENCY,
      async ({ relativePath, name }) =>
        `${name.replace(/\.[^.]*$/, '')}\n${(await read(relativePath, MAX_PROBE_BYTES)) ?? ''}`,
    );
    return page.sections.filter((section) => !texts.some((text) => text.includes(section))).length;
  };
  const gaps = await mapWithConcurrency(pages, 4, async (page) => ({
    id: page.id,
    label: page.label,
    missing: await missingIn(page),
  }));
  return gaps.filter(({ missing }) => missing >= GAP_MIN_MISSING);
}
