import {
  buildDomain,
  buildManuscript,
  decidingPaths,
  type WorkDocuments,
} from '../../../lib/archive/skeleton';
import type { ProjectArchive, ProjectDomain } from '../../../shared/records/archive';
import type { ProjectRecord } from '../../../shared/records/project';
import { decodeDocument } from '../../disk/documents';
import { isMissing } from '../../disk/jsonFiles';
import { readWorkFile } from '../../disk/workFiles';
import { writtenStory } from '../placeholders';
import { listProjectPaths } from './projectScan';

/** The documents of a folder. Whoever builds on them can ask whether all could be read. */
export async function documentsOf(
  root: string,
): Promise<WorkDocuments & { readonly areComplete: () => boolean }> {
  const { paths, isComplete } = await listProjectPaths(root);
  let areComplete = isComplete;
  const read = (path: string) =>
    readWorkFile(root, path).then(decodeDocument, (error) => {
      areComplete &&= isMissing(error);
      return '';
    });
  return { paths, read, areComplete: () => areComplete };
}

export interface ChapterScan {
  readonly manuscript: ProjectArchive['manuscript'];
  readonly isComplete: boolean;
}

export async function readChapters(root: string): Promise<ChapterScan> {
  const documents = await documentsOf(root);
  const manuscript = await buildManuscript(documents);
  return { manuscript, isComplete: documents.areComplete() };
}

export interface Skeleton {
  readonly domain: ProjectDomain;
  /** False when a part of the project could not be read: then nothing may be missed in it. */
  readonly isComplete: boolean;
  /** Documents such as chapters and notes, which may tell of anybody and do not decide who is there. */
  readonly others: ReadonlySet<string>;
}

export async function buildProjectSiteBase({
  name,
  scene,
  description,
  folderPath,
}: ProjectRecord): Promise<Skeleton> {
  const documents = await documentsOf(folderPath);
  const domain = await buildDomain({ name, scene, story: writtenStory(description) }, documents);
  const deciding = new Set(await decidingPaths({ scene }, documents));
  const others = new Set(documents.paths.filter((path) => !deciding.has(path)));
  return { domain, isComplete: documents.areComplete(), others };
}
