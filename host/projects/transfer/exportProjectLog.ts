import { randomUUID } from 'node:crypto';
import { open, readdir, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { Readable } from 'node:stream';
import { ZipFile } from 'yazl';
import { inTurn } from '../../../shared/inTurn';
import type { ProjectRecord } from '../../../shared/records/project';
import type { ProjectLogExportResult } from '../../../shared/records/projectTransfer';
import { isLogArchive } from '../../disk/documents';
import { ifPresent, isMissing } from '../../disk/existence';
import { makeFolder } from '../../disk/makeFolder';
import { reachFolder, unlessSilent } from '../../disk/reachFolder';
import { replaceFile } from '../../disk/replaceFile';
import { listConversations, readConversation } from '../conversations';
import { COPIES } from '../keptForUndo';
import { requireProject } from '../projectStore';
import { listProjectArtifacts } from '../runRecords';
import { projectStateRoot } from '../stateRoots';
import { archiveNameOf, type LoggedConversation, writeProjectLog } from './projectLog';

interface StateFile {
  readonly place: string;
  /** Below the state root, with "/" between the folders. */
  readonly path: string;
  readonly mtime: Date;
}

/** A run may be at work: what it clears away meanwhile is no fault. */
async function listState(root: string, output: string, above = ''): Promise<StateFile[]> {
  const files: StateFile[] = [];
  const entries = await ifPresent(readdir(join(root, above), { withFileTypes: true }));
  for (const entry of entries ?? []) {
    const path = above + entry.name;
    const place = join(root, path);
    // Packages that were made before lie among the records when the author's folder is theirs too.
    if (place === output || (!above && isLogArchive(entry.name))) continue;
    if (entry.name === COPIES) continue;
    if (entry.isDirectory()) files.push(...(await listState(root, output, `${path}/`)));
    const details = entry.isFile() ? await ifPresent(stat(place)) : undefined;
    if (details) files.push({ place, path, mtime: details.mtime });
  }
  return files;
}

/** The file as long as it is now: what is added while it is read would not fit its description. */
async function readToPresentEnd(place: string): Promise<Readable> {
  const file = await ifPresent(open(place));
  if (!file) return Readable.from([]);
  const { size } = await file.stat();
  if (size > 0) return file.createReadStream({ end: size - 1 });
  await file.close();
  return Readable.from([]);
}

/** Only one file is open at a time, however many there are. */
async function writeArchive(
  output: string,
  name: string,
  { log, exportedAt, files }: { log: string; exportedAt: Date; files: readonly StateFile[] },
): Promise<void> {
  const zip = new ZipFile();
  const bytes = zip.outputStream as Readable;
  let reading: Readable | undefined;
  zip.on('error', (error) => bytes.destroy(error));
  zip.addBuffer(Buffer.from(log), `${name}/项目日志.md`, { mtime: exportedAt });
  for (const { place, path, mtime } of files) {
    zip.addReadStreamLazy(`${name}/${path}`, { mtime }, (pass) => {
      readToPresentEnd(place)
        .then((stream) => {
          reading = stream;
          pass(null, stream);
        })
        .catch((error) => zip.emit('error', error));
    });
  }
  zip.end();
  try {
    await replaceFile(output, bytes, {
      temporary: join(dirname(output), `.${name}.${randomUUID()}.tmp`),
    });
  } finally {
    reading?.destroy();
  }
}

async function readConversations(projectId: string): Promise<LoggedConversation[]> {
  const logged: LoggedConversation[] = [];
  for (const conversation of await listConversations(projectId)) {
    logged.push({ conversation, messages: await readConversation(projectId, conversation.id) });
  }
  return logged;
}

async function pack(project: ProjectRecord): Promise<ProjectLogExportResult> {
  const exportedAt = new Date();
  const name = archiveNameOf(project.name, exportedAt);
  const filePath = join(project.folderPath, `${name}.zip`);
  const [conversations, artifacts] = await Promise.all([
    readConversations(project.id),
    listProjectArtifacts(project.id),
  ]);
  const log = writeProjectLog({ project, conversations, artifacts }, exportedAt);
  const files = await listState(projectStateRoot(project.id), filePath);
  await inTurn(filePath, () => writeArchive(filePath, name, { log, exportedAt, files }));
  const { size } = await stat(filePath);
  return { filePath, entries: files.length + 1, bytes: size };
}

/** Packs everything that the workbench recorded about a project, with a log that people can read. */
export async function exportProjectLog(projectId: string): Promise<ProjectLogExportResult> {
  const project = await requireProject(projectId);
  const { folderPath } = project;
  await reachFolder(folderPath).catch(async (error) => {
    if (!isMissing(error)) throw error;
    await makeFolder(folderPath);
  });
  return unlessSilent(folderPath, () => pack(project));
}
