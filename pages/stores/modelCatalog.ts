import { isRecord, listOf, textOf } from '../../shared/jsonValues';
import { readJsonEntry, writeEntry } from './pageStorage';

export interface ChatModel {
  readonly alias: string;
  readonly name: string;
  readonly priceHint: string;
  readonly isDefault: boolean;
  readonly introMarkdown: string;
  readonly imageInput: boolean;
  readonly capabilities: {
    readonly image: boolean;
    /** In tokens; 0 when the service does not say. */
    readonly contextWindow: number;
    readonly maxOutputTokens: number;
    readonly reasoning: boolean;
  } | null;
}

/** The models on offer for each role, with the one that each role starts with. */
export interface ModelCatalog {
  readonly models: readonly ChatModel[];
  readonly defaultAlias: string;
  readonly writingModels: readonly ChatModel[];
  readonly writingDefaultAlias: string;
  readonly imageModels: readonly ChatModel[];
  readonly imageDefaultAlias: string;
  readonly videoModels: readonly ChatModel[];
  readonly videoDefaultAlias: string;
}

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

const text = (value: unknown): string => (typeof value === 'string' ? value : '');
const size = (value: unknown): number => {
  const isSize = typeof value === 'number' && Number.isFinite(value) && value > 0;
  return isSize ? value : 0;
};

export function parseModelRecord(value: unknown): ChatModel | null {
  const alias = isRecord(value) && textOf(value.alias);
  if (!alias) return null;
  const { capabilities } = value;
  return {
    alias,
    name: textOf(value.name) ?? alias,
    priceHint: text(value.priceHint),
    isDefault: value.isDefault === true,
    introMarkdown: text(value.introMarkdown),
    imageInput: value.imageInput === true,
    capabilities: isRecord(capabilities)
      ? {
          image: capabilities.image === true,
          contextWindow: size(capabilities.contextWindow),
          maxOutputTokens: size(capabilities.maxOutputTokens),
          reasoning: capabilities.reasoning === true,
        }
      : null,
  };
}

const parseModels = (value: unknown): readonly ChatModel[] =>
  listOf(value)
    .map(parseModelRecord)
    .filter((model) => model !== null);

/** A catalogue without a chat model is none. */
export function parseModelCatalog(value: unknown): ModelCatalog | null {
  if (!isRecord(value)) return null;
  const models = parseModels(value.models);
  if (models.length === 0) return null;
  return {
    models,
    defaultAlias: textOf(value.defaultAlias) ?? STANDARD_MODEL.alias,
    writingModels: parseModels(value.writingModels),
    writingDefaultAlias: text(value.writingDefaultAlias),
    imageModels: parseModels(value.imageModels),
    imageDefaultAlias: text(value.imageDefaultAlias),
    videoModels: parseModels(value.videoModels),
    videoDefaultAlias: text(value.videoDefaultAlias),
  };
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
