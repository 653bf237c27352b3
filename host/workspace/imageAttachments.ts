import { randomUUID } from 'node:crypto';
import { mkdir, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import type { imageAttachmentChannels } from '../../bridge/channels/agent';
import type { Served } from '../../bridge/contract';
import { MAX_IMAGE_BYTES, MAX_IMAGE_COUNT } from '../../shared/imageLimit';
import { IMAGE_EXTENSIONS } from '../../shared/imageTypes';
import type { ProjectRecord } from '../../shared/records/project';
import type { RunReference, StagedImageInput } from '../../shared/records/run';
import type { Page } from '../channels';
import { type CheckedImage, checkImage, fitImage } from '../disk/imageBytes';
import { resolveProjectPath } from '../disk/projectPaths';
import { draftHandlers } from '../projects/drafts';
import { isPathSegment } from '../projects/projectId';
import { requireProject } from '../projects/projectStore';
import { projectStateRoot } from '../projects/stateRoots';

const MAX_PREPARED_BYTES = 5 * 1024 * 1024;
const MAX_PREPARED_TOTAL_BYTES = 6 * 1024 * 1024;
/** A message that was interrupted may wait for days until its author sends it again. */
const STAGING_LIFE_MS = 7 * 24 * 60 * 60_000;
const MAX_LABEL_LENGTH = 180;

type ImageReference = RunReference & { readonly kind: 'image' };
const isImage = (reference: RunReference): reference is ImageReference =>
  reference.kind === 'image';

/** Writes the picture under a new name and tells what a reference says of it. */
async function saveImage(folder: string, { bytes, mimeType, width, height }: CheckedImage) {
  const path = join(folder, randomUUID() + IMAGE_EXTENSIONS[mimeType]);
  await writeFile(path, bytes);
  return { path, mimeType, byteSize: bytes.length, width, height };
}

async function sweepStaging(projectId: string, folder: string): Promise<void> {
  const oldest = Date.now() - STAGING_LIFE_MS;
  // What lies beside an unsent message waits as long as its words do.
  const drafts = await draftHandlers.readDrafts(projectId, 'composer');
  const waiting = new Set(
    drafts.flatMap(({ references = [] }) => references.map(({ path }) => path)),
  );
  for (const name of await readdir(folder)) {
    const path = join(folder, name);
    const details = await stat(path).catch(() => undefined);
    const isOld = details?.isFile() && details.mtimeMs < oldest;
    if (isOld && !waiting.has(path)) await rm(path).catch(() => {});
  }
}

function labelOf(wanted: string | undefined, mimeType: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what has to go.
  const label = (wanted ?? '').replace(/[\u0000-\u001f]/g, '').trim();
  return (label || `粘贴的图片${IMAGE_EXTENSIONS[mimeType]}`).slice(0, MAX_LABEL_LENGTH);
}

/** Keeps a picture that the author pasted or chose until the message with it is sent. */
export async function stageImageAttachment(
  projectId: string,
  { bytes, label, mimeType }: StagedImageInput,
): Promise<RunReference> {
  const image = await checkImage(bytes, mimeType);
  if (!isPathSegment(projectId)) throw new Error('项目 ID 无效。');
  const folder = join(projectStateRoot(projectId), 'media', 'staging');
  await mkdir(folder, { recursive: true });
  await sweepStaging(projectId, folder).catch(() => {});
  return {
    id: randomUUID(),
    kind: 'image',
    label: labelOf(label, image.mimeType),
    ...(await saveImage(folder, image)),
  };
}

async function readSource({ label, path }: ImageReference, project: ProjectRecord) {
  if (!path) throw new Error(`图片「${label}」没有文件路径。`);
  const source = isAbsolute(path)
    ? path
    : await resolveProjectPath(project, path).catch(() => {
        throw new Error(`图片路径超出项目目录：${path}`);
      });
  const details = await stat(source).catch(() => undefined);
  if (!details?.isFile()) throw new Error(`图片不是文件：${label}`);
  if (details.size > MAX_IMAGE_BYTES) throw new Error(`图片「${label}」超过 25 MB。`);
  return checkImage(await readFile(source));
}

/**
 * Brings the pictures of a message into a form and size that a model takes, as copies that stay with
 * the conversation. All other references pass as they are.
 */
export async function prepareImageReferences(
  references: readonly RunReference[],
  project: ProjectRecord,
  conversationId: string,
): Promise<readonly RunReference[]> {
  const count = references.filter(isImage).length;
  if (count > MAX_IMAGE_COUNT) throw new Error(`一次最多添加 ${MAX_IMAGE_COUNT} 张图片。`);
  if (count === 0) return references;
  if (!isPathSegment(conversationId)) throw new Error('会话 ID 无效。');
  const folder = join(projectStateRoot(project.id), 'media', conversationId);
  await mkdir(folder, { recursive: true });

  const budget = Math.min(MAX_PREPARED_BYTES, Math.floor(MAX_PREPARED_TOTAL_BYTES / count));
  const prepared: RunReference[] = [];
  for (const reference of references) {
    if (!isImage(reference)) {
      prepared.push(reference);
      continue;
    }
    const image = await fitImage(await readSource(reference, project), budget);
    if (!image) throw new Error(`图片「${reference.label}」压缩后仍过大，请先降低分辨率。`);
    const id = reference.id || randomUUID();
    prepared.push({ ...reference, id, ...(await saveImage(folder, image)) });
  }
  return prepared;
}

export const imagePathsFromReferences = (references: readonly RunReference[]): string[] =>
  references.filter(isImage).flatMap(({ path }) => path || []);

export const imageAttachmentHandlers: Served<typeof imageAttachmentChannels, Page> = {
  stageImageAttachment: async (projectId, input) => {
    await requireProject(projectId);
    return stageImageAttachment(projectId, input);
  },
};
