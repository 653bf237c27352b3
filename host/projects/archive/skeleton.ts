import { type HeadingNode, parseByHeading } from '../../../lib/archive/headings';
import { type KeyValueRow, parseKeyValues } from '../../../lib/archive/keyValues';
import { buildDomain, buildManuscript, type WorkDocuments } from '../../../lib/archive/skeleton';
import { placeKey } from '../../../lib/archive/told';
import { letOthersIn } from '../../../shared/breathe';
import type { PlotVolume, ProjectArchive, ProjectDomain } from '../../../shared/records/archive';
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
  readonly facts: VolumeFacts;
  readonly listed: Listed;
}

/** What the outlines state of each volume, such as "卷目标：守桥", by its id among the documents. */
export type VolumeFacts = ReadonlyMap<string, readonly KeyValueRow[]>;

const withAllBelow = (node: HeadingNode): readonly HeadingNode[] => [
  node,
  ...node.children.flatMap(withAllBelow),
];

async function factsOf(
  volumes: readonly PlotVolume[],
  read: WorkDocuments['read'],
): Promise<VolumeFacts> {
  const files = new Set(
    volumes.flatMap(({ docs = [] }) => docs.flatMap(({ source }) => source?.file ?? [])),
  );
  const nodes = await Promise.all(
    [...files].map(async (file) => parseByHeading(await read(file), file)),
  );
  const told = nodes.flat().flatMap(withAllBelow);
  const facts = new Map(
    told.map(({ source, body = '' }) => [placeKey(source), parseKeyValues(body)]),
  );
  const factsAt = ({ source }: Partial<HeadingNode>) => facts.get(placeKey(source)) ?? [];
  return new Map(volumes.map(({ id, docs = [] }) => [id, docs.flatMap(factsAt)]));
}

/** What the documents tell, and where notes name whatever these or the archive have. */
export async function buildProjectSiteBase(
  { name, scene, description, folderPath }: ProjectRecord,
  stored: ProjectDomain | null = null,
): Promise<Skeleton> {
  const documents = await documentsOf(folderPath);
  const work = { name, scene, story: writtenStory(description) };
  const domain = await buildDomain(work, documents);
  const facts = await factsOf(domain.archive.plot?.volumes ?? [], documents.read);
  const archives = [domain.archive, ...(stored ? [stored.archive] : [])];
  const listed = await readListed(documents, scene === 'short-drama', archives);
  await letOthersIn();
  return { domain, isComplete: documents.areComplete(), facts, listed };
}
