import type { ProjectScene } from '../../../shared/records/project';
import {
  applySceneBinding,
  defaultSceneDefinition,
  mergeSceneDefinition,
  type ProjectBinding,
  type SceneDefinition,
} from '../../../shared/scenes';
import { readWorkJson } from '../../disk/workFiles';
import { requireProject } from '../projectStore';
import { readProjectDomain } from './archiveFile';

/** The pages of a project: the built-in table, the folders that were found, the author's own file. */
export async function readSceneDefinition(
  root: string,
  binding?: ProjectBinding,
  scene: ProjectScene = 'novel',
): Promise<SceneDefinition> {
  const bound = applySceneBinding(defaultSceneDefinition(scene), binding);
  return mergeSceneDefinition(bound, await readWorkJson(root, '.inkloom/scene.json'));
}

export async function getProjectScene(projectId: string): Promise<SceneDefinition> {
  const { folderPath, scene } = await requireProject(projectId);
  const { domain } = await readProjectDomain(projectId);
  return readSceneDefinition(folderPath, domain?.binding, scene);
}
