import { copyFile, mkdir, mkdtemp, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { mapWithConcurrency } from '../../../shared/concurrency';
import type { ConversationRecord } from '../../../shared/records/conversation';
import type { ProjectRecord } from '../../../shared/records/project';
import { fetchDesktopProjectPackage } from '../../auth/accountWork';
import { removeFolder } from '../../disk/onceReleased';
import { changeConversations } from '../conversationIndex';
import { createProject } from '../newProject';
import { requirePathSegment } from '../projectId';
import { deleteProject } from '../projectStore';
import { projectStateRoot } from '../stateRoots';
import { type CloudPackage, unpackCloudPackage } from './cloudPackage';
import { noteImport, noteStaging } from './unfinishedImport';

const FILES_AT_ONCE = 16;

export interface CloudProject {
  readonly id: string;
  readonly name: string;
}

/** The record in it bears a foreign id: with that one, the project could never be opened. */
const isForeignRecord = (path: string) => path.toLowerCase() === 'state/project.json';

async function copyInto(target: string, { folder, files }: CloudPackage, part: string) {
  const meant = files.filter((path) => path.startsWith(part) && !isForeignRecord(path));
  await mapWithConcurrency(meant, FILES_AT_ONCE, async (path) => {
    const place = join(target, path.slice(part.length));
    await mkdir(dirname(place), { recursive: true });
    await copyFile(join(folder, path), place);
  });
}

/** Each conversation says to which project it belongs; those that came along name another one. */
const adoptConversations = (projectId: string) =>
  changeConversations(projectId, (conversations) =>
    conversations.map((each): ConversationRecord => ({ ...each, projectId })),
  );

/** Makes a local project of what was unpacked: whole, or not at all. */
async function commitProject(
  unpacked: CloudPackage,
  { id: cloudId, name }: CloudProject,
): Promise<ProjectRecord> {
  const input = {
    name: unpacked.name ?? name,
    description: '从云端项目包同步到本机。',
    scene: unpacked.scene,
  };
  let id: string | undefined;
  try {
    return await createProject(input, async (project) => {
      id = project.id;
      await noteImport(cloudId, project);
      await copyInto(project.folderPath, unpacked, 'files/');
      await copyInto(projectStateRoot(project.id), unpacked, 'state/');
      await adoptConversations(project.id);
    });
  } catch (error) {
    if (id) await deleteProject(id);
    throw error;
  }
}

/** Brings one project of the account down to this machine. Whoever asks for it settles it afterwards. */
export async function importCloudProject(project: CloudProject): Promise<ProjectRecord> {
  const id = requirePathSegment(project.id);
  const staging = await mkdtemp(join(tmpdir(), 'inkloom-project-import-'));
  try {
    await noteStaging(staging);
    const archive = join(staging, 'package.inkloom-project');
    await writeFile(archive, await fetchDesktopProjectPackage(id));
    return await commitProject(
      await unpackCloudPackage(archive, join(staging, 'extracted')),
      project,
    );
  } finally {
    await removeFolder(staging).catch(() => {});
  }
}
