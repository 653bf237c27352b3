import { isUtf8 } from 'node:buffer';
import { hash } from 'node:crypto';
import { readFile, rm, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { MAX_EDITABLE_BYTES } from '../../shared/documentLimit';
import { inTurn } from '../../shared/inTurn';
import { normalizeRelativePath } from '../../shared/paths';
import type { KeptDraft } from '../../shared/records/draft';
import type { FileNews, ProjectFileContent } from '../../shared/records/file';
import type { ProjectRecord } from '../../shared/records/project';
import { changingDocuments, decodeDocument } from '../disk/documents';
import { isMissing, readIfPresent } from '../disk/existence';
import {
  leadsOutside,
  resolveProjectPath,
  resolveWritablePath,
  toProjectRelative,
} from '../disk/projectPaths';
import { unlessSilent } from '../disk/reachFolder';
import { explained } from '../disk/refusals';
import { replaceDocument } from '../disk/replaceDocument';
import { draftHandlers } from '../projects/drafts';
import { noteWriting } from '../projects/facts/dailySnapshot';
import { requireProject, touchProject } from '../projects/projectStore';
import { asAuthor, lacksUnread, noteAuthorText } from './whoWrote';

const orSayMissing =
  (filePath: string) =>
  (error: NodeJS.ErrnoException): never => {
    throw isMissing(error)
      ? new Error(`找不到文件，它可能已被移走或删除：${filePath}`, { cause: error })
      : error;
  };

async function readIn(project: ProjectRecord, filePath: string): Promise<FileNews> {
  const path = await resolveProjectPath(project, filePath);
  const details = await stat(path).catch(orSayMissing(filePath));
  if (!details.isFile()) throw new Error(`Not a file: ${filePath}`);
  if (details.size > MAX_EDITABLE_BYTES) {
    throw new Error(`File is too large to open in the editor: ${filePath}`);
  }
  const bytes = await readFile(path);
  const name = normalizeRelativePath(filePath);
  const leftOut = await lacksUnread(project, name);
  const file = {
    path: name,
    updatedAt: details.mtime.toISOString(),
    content: decodeDocument(bytes),
    ...((await leadsOutside(project, path)) && { isOutside: true }),
    ...(!isUtf8(bytes) && { isReadOnly: true }),
    ...(leftOut !== undefined && { lacksSaved: leftOut !== false }),
    ...(typeof leftOut === 'string' && { writtenFrom: leftOut }),
  };
  return { stamp: hash('sha256', bytes), file };
}

/** A document with the digest of just the bytes that were read. */
export async function readStampedFile(projectId: string, filePath: string): Promise<FileNews> {
  const project = await requireProject(projectId);
  return unlessSilent(project.folderPath, () => readIn(project, filePath));
}

export const readProjectFile = async (
  projectId: string,
  filePath: string,
): Promise<ProjectFileContent> => (await readStampedFile(projectId, filePath)).file;

/**
 * Saves a document. With `startedFrom`, the text that an editor opened, it is left alone and false
 * answered when somebody else has written to it since. Where there is no file, there is no text.
 */
export const writeProjectFile = (
  projectId: string,
  filePath: string,
  content: string,
  startedFrom?: string,
): Promise<boolean> =>
  // In the order in which they come: the way to the folder takes one longer than another.
  inTurn(`save:${projectId}:${filePath}`, async () => {
    const project = await requireProject(projectId);
    const write = async () => {
      const path = await resolveWritablePath(project, filePath);
      const changedAt = await stat(path).then(
        ({ mtimeMs }) => [mtimeMs],
        () => [],
      );
      const present = await readIfPresent(path);
      if (present && !isUtf8(present)) {
        throw new Error(
          `“${basename(path)}”不是 UTF-8 编码，保存会毁掉原有的文字，所以没有写入。请先把它另存为 UTF-8 编码。`,
        );
      }
      const isReplaced = await replaceDocument(path, content, (now) => {
        const text = now?.toString() ?? '';
        return startedFrom === undefined || text === startedFrom || text === content;
      });
      if (isReplaced) {
        noteWriting(projectId, [...changedAt, Date.now()]);
        await noteAuthorText(project, path, present, content);
      }
      return isReplaced;
    };
    const isWritten = await unlessSilent(project.folderPath, () =>
      changingDocuments(projectId, write),
    );
    if (isWritten) await touchProject(projectId);
    return isWritten;
  });

/** Saves what was typed and no page is left to save. Over the words of others it stays a draft. */
export async function saveDrafts(projectId: string): Promise<void> {
  const save = async ({ kind, name, text, startedFrom = '' }: KeptDraft) =>
    (await writeProjectFile(projectId, name, text, startedFrom)) &&
    draftHandlers.forgetDraft(projectId, kind, name);
  await Promise.allSettled((await draftHandlers.readDrafts(projectId, 'document')).map(save));
}

export async function deleteProjectFile(projectId: string, filePath: string): Promise<void> {
  const remove = async () => {
    const project = await requireProject(projectId);
    const root = await resolveProjectPath(project);
    const path = await resolveProjectPath(project, filePath);
    if (path === root) throw new Error('Cannot delete the project root');
    // Of a link only the link goes, but the folder that holds it must be the project's own.
    const folder = await resolveWritablePath(project, toProjectRelative(root, dirname(path)));
    const entry = join(folder, basename(path));
    await asAuthor(project, toProjectRelative(root, entry), () =>
      rm(entry, { recursive: true, maxRetries: 5 }).catch(orSayMissing(filePath)),
    );
  };
  await explained(changingDocuments(projectId, remove));
  await touchProject(projectId);
}
