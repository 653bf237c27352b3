import { isRecord, listOf, rawTextOf, textOf } from './jsonValues';
import type { ChatModel, ModelCatalog } from './records/aiAccess';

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
    priceHint: rawTextOf(entry.priceHint),
    isDefault: entry.isDefault === true,
    introMarkdown: rawTextOf(entry.introMarkdown),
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
    defaultAlias: rawTextOf(lists.defaultAlias),
    writingDefaultAlias: rawTextOf(lists.writingDefaultAlias),
    imageDefaultAlias: rawTextOf(lists.imageDefaultAlias),
    videoDefaultAlias: rawTextOf(lists.videoDefaultAlias),
  };
}
