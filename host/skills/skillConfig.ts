import { join, resolve, win32 } from 'node:path';
import { inTurn } from '../../shared/inTurn';
import { isRecord, parseJson, textOf } from '../../shared/jsonValues';
import type { ProjectRecord } from '../../shared/records/project';
import type { SkillHubConfig } from '../../shared/records/skill';
import { DEFAULT_SKILL_HUB_URL, formerSkillHubUrls } from '../constants';
import { desktop } from '../desktop/port';
import { isMissing, readIfPresent } from '../disk/existence';
import { readJsonFile, readJsonToChange, writeJsonFileAtomically } from '../disk/jsonFiles';
import { makeFolder } from '../disk/makeFolder';
import { isInside } from '../disk/projectPaths';
import { reachFolder } from '../disk/reachFolder';
import { workspaceFolder } from '../projects/dataRoots';
import { readProject } from '../projects/projectStore';
import { projectStateRootOf } from '../projects/stateRoots';

const configPath = (projectId: string) =>
  join(projectStateRootOf(projectId), 'skills', 'config.json');

/** The usual folder in the home from which the settings were copied, perhaps on another system. */
const isUsualElsewhere = ({ folderPath }: ProjectRecord, folder: string) =>
  win32.isAbsolute(folder) &&
  /[/\\]\.quenda[/\\]skills[/\\]?$/.test(folder) &&
  !isInside(folderPath, folder);

function localFolder(project: ProjectRecord, setting: unknown): string {
  const folder = textOf(setting);
  return !folder || isUsualElsewhere(project, folder)
    ? join(workspaceFolder(), 'skills')
    : resolve(project.folderPath, folder);
}

const recordOf = <T>(value: unknown) => (isRecord(value) ? value : {}) as Record<string, T>;

const haveFolder = (folder: string): Promise<unknown> =>
  reachFolder(folder).catch((error) => {
    if (!isMissing(error)) throw error;
    return makeFolder(folder);
  });

async function toConfig(project: ProjectRecord, value: unknown): Promise<SkillHubConfig> {
  const stored = recordOf(value);
  const hubUrl = textOf(stored.hubUrl);
  const config: SkillHubConfig = {
    hubUrl: !hubUrl || formerSkillHubUrls.has(hubUrl) ? DEFAULT_SKILL_HUB_URL : hubUrl,
    localSkillPath: localFolder(project, stored.localSkillPath),
    lockedVersions: recordOf(stored.lockedVersions),
    channels: recordOf(stored.channels),
    installed: recordOf(stored.installed),
  };
  // A folder on a drive that is not there now means no local skills; it must not stop a run.
  await haveFolder(config.localSkillPath).catch(() => {});
  return config;
}

export const readSkillHubConfig = async (project: ProjectRecord): Promise<SkillHubConfig> =>
  toConfig(project, await readJsonFile(configPath(project.id)));

/** Changes of one project's settings take turns, each on what the one before it left. */
export function updateSkillHubConfig(
  project: ProjectRecord,
  change: (config: SkillHubConfig) => SkillHubConfig,
): Promise<SkillHubConfig> {
  const path = configPath(project.id);
  return inTurn(path, async () => {
    const stored = await readJsonToChange(path, '技能设置', (value) =>
      isRecord(value) ? value : null,
    );
    const config = change(await toConfig(project, stored));
    // The default address is not written down: it may be another one the next time.
    const hubUrl = config.hubUrl === DEFAULT_SKILL_HUB_URL ? '' : config.hubUrl;
    await writeJsonFileAtomically(path, { ...config, hubUrl });
    return config;
  });
}

/** The versions of a skill that a project names. A file that cannot be read fails: it may name some. */
export async function readChosenVersions(projectId: string, skillId: string): Promise<string[]> {
  const bytes = await readIfPresent(configPath(projectId));
  const { installed, lockedVersions } = recordOf(bytes && parseJson(String(bytes)));
  return [installed, lockedVersions].flatMap((versions) =>
    Object.entries(recordOf<string>(versions)).flatMap(([id, version]) =>
      id === skillId ? [version] : [],
    ),
  );
}

export async function requireSkillProject(projectId: string): Promise<ProjectRecord> {
  const project = await readProject(projectId);
  if (!project) throw new Error('Project not found.');
  return project;
}

export const getSkillConfig = async (projectId: string): Promise<SkillHubConfig> =>
  readSkillHubConfig(await requireSkillProject(projectId));

/** An empty setting leads back to the folder in the author's home. */
export async function setLocalSkillsPath(
  projectId: string,
  folderPath?: string,
): Promise<SkillHubConfig> {
  const project = await requireSkillProject(projectId);
  const localSkillPath = localFolder(project, folderPath);
  await haveFolder(localSkillPath).catch((cause) => {
    throw new Error('这个文件夹打不开，也不能新建，请换一个位置。', { cause });
  });
  return updateSkillHubConfig(project, (config) => ({ ...config, localSkillPath }));
}

export async function chooseLocalSkillsFolder(projectId: string): Promise<SkillHubConfig | null> {
  const { localSkillPath } = await getSkillConfig(projectId);
  const { canceled, filePaths } = await desktop.dialog.showOpenDialog({
    title: '选择本地 Skills 文件夹',
    defaultPath: localSkillPath,
    properties: ['openDirectory', 'createDirectory'],
  });
  const [folder] = filePaths;
  return canceled || !folder ? null : setLocalSkillsPath(projectId, folder);
}
