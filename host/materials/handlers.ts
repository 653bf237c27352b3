import type { materialChannels } from '../../bridge/channels/catalogues';
import type { Served } from '../../bridge/contract';
import type { Page } from '../channels';
import { listMaterials, refreshMaterials } from './materialRegistry';
import { useMaterial } from './useMaterial';

export const materialHandlers: Served<typeof materialChannels, Page> = {
  listMaterials,
  refreshMaterials,
  useMaterial,
};
