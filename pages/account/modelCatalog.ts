import { isRecord, listOf, textOf } from '../../shared/jsonValues';
import type { ChatModel, ModelCatalog } from '../../shared/records/aiAccess';

const anyText = (value: unknown) => (typeof value === 'string' ? value : '');

const positive = (value: unknown) =>
  typeof value === 'number' && Number.isFinite(value) && value > 0 ? value : 0;

function toChatModel(entry: unknown): ChatModel | undefined {
  if (!isRecord(entry)) return undefined;
  const alias = textOf(entry.alias);
  if (!alias) return undefined;
  const { capabilities } = entry;
  return {
    alias,
    name: textOf(entry.name) ?? alias,
    priceHint: anyText(entry.priceHint),
    isDefault: entry.isDefault === true,
    introMarkdown: anyText(entry.introMarkdown),
    imageInput: entry.imageInput === true,
    capabilities: isRecord(capabilities)
      ? {
          image: capabilities.image === true,
          contextWindow: positive(capabilities.contextWindow),
          maxOutputTokens: positive(capabilities.maxOutputTokens),
          reasoning: capabilities.reasoning === true,
        }
      : null,
  };
}

const toChatModels = (list: unknown): readonly ChatModel[] =>
  listOf(list)
    .map(toChatModel)
    .filter((model) => model !== undefined);

/** The models on offer, without the entries that no one could choose. */
export function toModelCatalog(answer: unknown): ModelCatalog {
  const lists = isRecord(answer) ? answer : {};
  return {
    models: toChatModels(lists.models),
    writingModels: toChatModels(lists.writingModels),
    imageModels: toChatModels(lists.imageModels),
    videoModels: toChatModels(lists.videoModels),
    defaultAlias: anyText(lists.defaultAlias),
    writingDefaultAlias: anyText(lists.writingDefaultAlias),
    imageDefaultAlias: anyText(lists.imageDefaultAlias),
    videoDefaultAlias: anyText(lists.videoDefaultAlias),
  };
}
