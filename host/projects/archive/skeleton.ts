import { withoutCopies } from '../../../lib/archive/documentsOfPages';
import { buildDomain, buildManuscript, type WorkDocuments } from '../../../lib/archive/skeleton';
import { thingsIn } from '../../../lib/archive/told';
import { letOthersIn } from '../../../shared/breathe';
import type { ProjectArchive, ProjectDomain, Told } from '../../../shared/records/archive';
import type { ProjectRecord } from '../../../shared/records/project';
import { decodeDocument } from '../../disk/documents';
import { isMissing } from '../../disk/existence';
import { readWorkFile } from '../../disk/workFiles';
import { writtenStory } from '../placeholders';
import { type Listed, listIn, readNotes } from './listed';
import { listProjectPaths } from './projectScan';

/** The documents of a folder. Whoever builds on them can ask whether all could be read. */
export async function documentsOf(
  root: string,
): Promise<WorkDocuments & { readonly areComplete: () => boolean }> {
  const { paths, isComplete } = await listProjectPaths(root);
  let areComplete = isComplete;
  const texts = new Map<string, Promise<string>>();
  const read = (path: string) => {
    const text =
      texts.get(path) ??
      readWorkFile(root, path).then(decodeDocument, (error) => {
        areComplete &&= isMissing(error);
        return '';
      });
    texts.set(path, text);
    return text;
  };
  return { paths: withoutCopies(paths), read, areComplete: () => areComplete };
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
  readonly listed: Listed;
}

/** What the documents tell, and where notes name whatever these or the archive have. */
export async function buildProjectSiteBase(
  { name, scene, description, folderPath }: ProjectRecord,
  stored: ProjectDomain | null = null,
): Promise<Skeleton & { readonly list: (archive: ProjectArchive) => Promise<Listed> }> {
  const documents = await documentsOf(folderPath);
  const work = { name, scene, story: writtenStory(description) };
  const domain = await buildDomain(work, documents, stored?.told);
  await letOthersIn();
  const notes = await readNotes(documents, scene === 'short-drama');
  const list = (archive: ProjectArchive = {}) => {
    const things = [thingsIn(domain.archive), thingsIn(archive), stored?.told ?? {}];
    const all = things.flatMap((lists) => Object.values<readonly Told[]>(lists).flat());
    return listIn(notes, all);
  };
  const listed = await list(stored?.archive);
  await letOthersIn();
  return { domain, isComplete: documents.areComplete(), listed, list };
}
