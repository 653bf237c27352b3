import { cp } from 'node:fs/promises';
import { join } from 'node:path';
import { isRecord } from '../../shared/jsonValues';
import type { MaterialUseResult } from '../../shared/records/material';
import { DEFAULT_MATERIAL_HUB_URL } from '../constants';
import { readJsonFile } from '../disk/jsonFiles';
import { explained } from '../disk/refusals';
import { withPackage } from '../packages/withPackage';
import { isPathSegment } from '../projects/projectId';
import { chooseVersion } from '../versionText';
import { copyExternalFiles } from '../workspace/externalFiles';
import {
  readMaterials,
  refreshMaterials,
  requireMaterialProject,
  toMaterialRecord,
} from './materialRegistry';

async function readEntry(projectId: string, id: string) {
  let materials = await readMaterials(projectId);
  if (!materials) {
    await refreshMaterials(projectId);
    materials = await readMaterials(projectId);
  }
  const entry = materials?.find((candidate) => candidate.id === id);
  if (!entry) throw new Error(`素材 ${id} 不存在。`);
  return entry;
}

/** Copies a material into the project, where it belongs to the author like any other folder. */
export async function useMaterial(
  projectId: string,
  materialId: string,
  version?: string,
): Promise<MaterialUseResult> {
  if (!/^[A-Za-z0-9_-]+$/.test(materialId)) throw new Error(`Invalid material id: ${materialId}`);
  await requireMaterialProject(projectId);
  const entry = await readEntry(projectId, materialId);
  const { folderName } = entry;
  const chosen = chooseVersion(entry, version);
  if (!chosen) throw new Error('素材没有可用版本。');
  const source = {
    address: new URL(chosen.packageUrl ?? '', DEFAULT_MATERIAL_HUB_URL),
    checksum: chosen.checksum,
    kind: '素材',
    temporaryName: 'quenda-material-',
    markers: ['material.json'],
    mismatch: '素材包校验失败，请刷新素材库后重试。',
    noMarker: '素材包缺少 material.json。',
  };
  const copying = withPackage(source, async (root, temporary) => {
    const manifest = await readJsonFile(join(root, 'material.json'));
    if (!isRecord(manifest) || manifest.id !== materialId) {
      throw new Error('素材包 ID 与 Registry 不一致。');
    }
    // The project gives a folder the name that it has here.
    const folder = join(temporary, 'source', isPathSegment(folderName) ? folderName : materialId);
    await cp(root, folder, { recursive: true });
    const { copied } = await copyExternalFiles(projectId, [folder]);
    const [copiedPath = materialId] = copied;
    return { material: toMaterialRecord(entry, chosen.version), copiedPath };
  });
  return explained(copying);
}
