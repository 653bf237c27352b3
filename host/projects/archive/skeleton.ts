import { withoutCopies } from '../../../lib/archive/documentsOfPages';
import { type HeadingNode, parseNote } from '../../../lib/archive/headings';
import { type KeyValueRow, parseKeyValues } from '../../../lib/archive/keyValues';
import { buildDomain, buildManuscript, type WorkDocuments } from '../../../lib/archive/skeleton';
import { placeKey, thingsIn } from '../../../lib/archive/told';
import { letOthersIn } from '../../../shared/breathe';
import type {
  PlotVolume,
  ProjectArchive,
  ProjectDomain,
  Told,
} from '../../../shared/records/archive';
import type { ProjectRecord } from '../../../shared/records/project';
import { decodeDocument } from '../../disk/documents';
import { isMissing } from '../../disk/existence';
import { readWorkFile } from '../../disk/workFiles';
import { writtenStory } from '../placeholders';
import { type Listed, readListed } from './listed';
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
  readonly facts: VolumeFacts;
  readonly listed: Listed;
}

/** A heading of an outline, be it that of a volume or one below it, with its text. */
interface OutlineSection {
  readonly volume: string;
  readonly source: HeadingNode['source'];
  readonly words: ReadonlySet<string>;
  /** What it states of the volume, such as "卷目标：守桥". */
  readonly facts: readonly KeyValueRow[];
}

/** What stands between blanks and marks: Chinese leaves no others between words. */
export const wordsIn = (text: string): ReadonlySet<string> =>
  new Set(text.match(/[\p{L}\p{N}]{2,}/gu));

/** The outlines of each volume, by its id among the documents. */
export type VolumeFacts = ReadonlyMap<string, readonly OutlineSection[]>;

async function factsOf(
  volumes: readonly PlotVolume[],
  read: WorkDocuments['read'],
): Promise<VolumeFacts> {
  const docs = volumes.flatMap(({ id, docs = [] }) => docs.map(({ source }) => ({ id, source })));
  const volumeAt = new Map(docs.map(({ id, source }) => [placeKey(source), id]));
  const sectionsIn = (node: HeadingNode, above = ''): readonly OutlineSection[] => {
    const { source, title, body = '', children } = node;
    const own = volumeAt.get(placeKey(source));
    const volume = own ?? above;
    const facts = own ? parseKeyValues(body) : [];
    const below = children.flatMap((child) => sectionsIn(child, volume));
    return [{ volume, source, words: wordsIn(`${title}\n${body}`), facts }, ...below];
  };
  const files = new Set(docs.flatMap(({ source }) => source?.file ?? []));
  const sections = new Map<string, readonly OutlineSection[]>();
  for (const file of files) {
    const nodes = parseNote(await read(file), file);
    for (const section of nodes.flatMap((node) => sectionsIn(node))) {
      const { volume } = section;
      sections.set(volume, [...(sections.get(volume) ?? []), section]);
    }
    await letOthersIn();
  }
  return sections;
}

/** What the documents tell, and where notes name whatever these or the archive have. */
export async function buildProjectSiteBase(
  { name, scene, description, folderPath }: ProjectRecord,
  stored: ProjectDomain | null = null,
): Promise<Skeleton & { readonly list: (archive: ProjectArchive) => Promise<Listed> }> {
  const documents = await documentsOf(folderPath);
  const work = { name, scene, story: writtenStory(description) };
  const domain = await buildDomain(work, documents, stored?.told);
  const facts = await factsOf(domain.archive.plot?.volumes ?? [], documents.read);
  const list = (archive: ProjectArchive = {}) => {
    const things = [thingsIn(domain.archive), thingsIn(archive), stored?.told ?? {}];
    const all = things.flatMap((lists) => Object.values<readonly Told[]>(lists).flat());
    return readListed(documents, scene === 'short-drama', all);
  };
  const listed = await list(stored?.archive);
  await letOthersIn();
  return { domain, isComplete: documents.areComplete(), facts, listed, list };
}
