import { cp, mkdir, readFile, realpath, stat } from 'node:fs/promises';
import { basename, extname, join, resolve } from 'node:path';
import { mapWithConcurrency } from '../../shared/concurrency';
import { MAX_IMAGE_BYTES } from '../../shared/imageLimit';
import { imageMimeTypeFromPath } from '../../shared/imageTypes';
import type { CopyExternalFilesResult } from '../../shared/records/file';
import type { RunReference } from '../../shared/records/run';
import { desktop } from '../desktop/port';
import { copyingFiles } from '../disk/documents';
import { fileExists, isMissing } from '../disk/existence';
import { resolveProjectPath, resolveWritablePath, toProjectRelative } from '../disk/projectPaths';
import { explained } from '../disk/refusals';
import { requireProject, touchProject } from '../projects/projectStore';
import { stageImageAttachment } from './imageAttachments';
import { asAuthor } from './whoWrote';

/** A picture is copied, so that the message still has it when the author moves the original. */
async function referenceTo(path: string, projectId?: string): Promise<RunReference> {
  const mimeType = imageMimeTypeFromPath(path);
  const label = basename(path) || path;
  if (!mimeType) return { kind: 'external-file', label, path };
  if (!projectId) return { kind: 'image', label, path, mimeType };
  const details = await stat(path);
  if (!details.isFile() || details.size > MAX_IMAGE_BYTES) {
    throw new Error(`单张原始图片不能超过 25 MB：${label}`);
  }
  return stageImageAttachment(projectId, { bytes: await readFile(path), label, mimeType });
}

/** The author picks files from anywhere to go with a message. */
export async function chooseExternalFiles(projectId?: string): Promise<RunReference[]> {
  if (projectId) await requireProject(projectId);
  const { canceled, filePaths } = await desktop.dialog.showOpenDialog({
    title: '选择附件文件',
    properties: ['openFile', 'multiSelections'],
  });
  if (canceled) return [];
  return mapWithConcurrency(filePaths, 4, (path) => referenceTo(path, projectId));
}

/** "x copy", "x copy 2" and so on, until nothing is there. */
async function findFreeTarget(folder: string, name: string, extension: string): Promise<string> {
  const stem = name.slice(0, name.length - extension.length);
  for (let copy = 0; ; copy++) {
    const suffix = copy === 0 ? '' : copy === 1 ? ' copy' : ` copy ${copy}`;
    const target = join(folder, `${stem}${suffix}${extension}`);
    if (!(await fileExists(target))) return target;
  }
}

/** Copies files and folders from anywhere into the project; nothing there is written over. */
export async function copyExternalFiles(
  projectId: string,
  sources: readonly string[],
  folderPath = '',
): Promise<CopyExternalFilesResult> {
  const project = await requireProject(projectId);
  const root = await resolveProjectPath(project);
  const folder = await resolveWritablePath(project, folderPath);
  await explained(mkdir(folder, { recursive: true }));
  const copied: string[] = [];
  for (const source of sources) {
    const path = resolve(source);
    const name = basename(path);
    if (!name) throw new Error(`无法复制文件：${source}`);
    const details = await stat(path).catch((error) => {
      throw isMissing(error) ? new Error(`找不到文件：${name}`, { cause: error }) : error;
    });
    // The file itself, also when the author picked a link to it.
    const original = await realpath(path);
    const copy = async () => {
      const target = await findFreeTarget(folder, name, details.isFile() ? extname(name) : '');
      const place = toProjectRelative(root, target);
      await asAuthor(project, place, () =>
        cp(original, target, { recursive: true, force: false, errorOnExist: true }),
      );
      copied.push(place);
    };
    await explained(copyingFiles(projectId, copy));
  }
  if (copied.length > 0) await touchProject(projectId);
  return { copied };
}
