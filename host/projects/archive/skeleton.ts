import { type HeadingNode, parseByHeading, withoutBold } from '../../../lib/archive/headings';
import { type KeyValueRow, parseKeyValues } from '../../../lib/archive/keyValues';
import {
  buildDomain,
  buildManuscript,
  groupDramaDocuments,
  type WorkDocuments,
} from '../../../lib/archive/skeleton';
import { placeKey } from '../../../lib/archive/told';
import { mapWithConcurrency } from '../../../shared/concurrency';
import type {
  PlotVolume,
  ProjectArchive,
  ProjectDomain,
  Told,
} from '../../../shared/records/archive';
import type { ProjectRecord } from '../../../shared/records/project';
import { classifyProjectFile, isOldDraft, REFERENCE_FOLDER } from '../../../shared/wordCounts';
import { decodeDocument } from '../../disk/documents';
import { isMissing } from '../../disk/existence';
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

/** What a heading, a line of a list or a cell of a table begins with or has in brackets, and what it says beside that. */
const listedIn = (line: string): readonly Told[] =>
  line.split('|').flatMap((cell) => {
    const text = withoutBold(cell).replace(/^[\s#>*+-]+|^\s*[0-9]+[.、]\s*|[\s#]+$/g, '');
    const names = /^(([^\s，,：:（(]+)[^，,：:（(]*)(?:[（(]([^）)]+))?/.exec(text)?.slice(1) ?? [];
    return [text, ...names.filter(Boolean)].map((name) => ({
      key: name,
      name,
      trait: text.replace(name, '').replace(/^[\s\p{P}]+/u, ''),
    }));
  });

/**
 * Whatever the notes list, also those that feed no page. A drama's delivery repeats its people, and its source has
 * others.
 */
export async function readListed(project: ProjectRecord): Promise<readonly Told[]> {
  const documents = await documentsOf(project.folderPath);
  const roles = project.scene === 'short-drama' && (await groupDramaDocuments(documents));
  const apart = roles ? [...roles.delivery, ...roles.source] : [];
  const others = new Set(apart.map(({ path }) => path));
  const notes = documents.paths.filter(
    (path) =>
      /\.(?:md|markdown|txt)$/i.test(path) &&
      !others.has(path) &&
      !isOldDraft(path) &&
      !path.startsWith(`${REFERENCE_FOLDER}/`) &&
      classifyProjectFile(path) !== 'manuscript',
  );
  const listed = await mapWithConcurrency(notes, 8, async (path) =>
    (await documents.read(path)).split('\n').flatMap(listedIn),
  );
  return listed.flat();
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
  const bodies = new Map(
    nodes
      .flat()
      .flatMap(withAllBelow)
      .map(({ source, body = '' }) => [placeKey(source), body]),
  );
  const factsAt = (source: HeadingNode['source'] | undefined) =>
    parseKeyValues(bodies.get(placeKey(source)) ?? '');
  return new Map(
    volumes.map(({ id, docs = [] }) => [id, docs.flatMap(({ source }) => factsAt(source))]),
  );
}

export async function buildProjectSiteBase({
  name,
  scene,
  description,
  folderPath,
}: ProjectRecord): Promise<Skeleton> {
  const documents = await documentsOf(folderPath);
  const domain = await buildDomain({ name, scene, story: writtenStory(description) }, documents);
  const facts = await factsOf(domain.archive.plot?.volumes ?? [], documents.read);
  return { domain, isComplete: documents.areComplete(), facts };
}
