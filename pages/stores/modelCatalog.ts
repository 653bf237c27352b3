import { toModelCatalog } from '../../shared/modelCatalog';
import type { ChatModel, ModelCatalog } from '../../shared/records/aiAccess';
import { readJsonEntry, writeEntry } from './pageStorage';

const CACHE_KEY = 'quenda:chatModelCatalog';

export const STANDARD_MODEL: ChatModel = {
  alias: 'writing-standard',
  name: 'Inkloom 标准模型',
  priceHint: '',
  isDefault: true,
  introMarkdown: '',
  imageInput: false,
  capabilities: null,
};

/** A catalogue without a chat model is none. */
export function parseModelCatalog(value: unknown): ModelCatalog | null {
  const catalog = toModelCatalog(value);
  if (catalog.models.length === 0) return null;
  return { ...catalog, defaultAlias: catalog.defaultAlias.trim() || STANDARD_MODEL.alias };
}

/** The catalogue that the service answered last: the choices are there before it answers again. */
export const readCachedModelCatalog = (): ModelCatalog | null =>
  parseModelCatalog(readJsonEntry(CACHE_KEY));

export const cacheModelCatalog = (catalog: ModelCatalog): void =>
  writeEntry(CACHE_KEY, JSON.stringify(catalog));

export const hasModel = (models: readonly ChatModel[], alias: string): boolean =>
  models.some((model) => model.alias === alias);

/** The wanted model when it is on offer, else the marked one, else the first. */
export function defaultAliasOf(models: readonly ChatModel[], wanted: string): string {
  if (hasModel(models, wanted)) return wanted;
  return (models.find(({ isDefault }) => isDefault) ?? models[0])?.alias ?? '';
}
