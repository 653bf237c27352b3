import type { DesktopAiAccess } from '../shared/records/aiAccess';
import type { LanguageModel } from './languageModel';

const CONTEXT_TOKENS = 128_000;
const IMAGE_ALIAS = 'practice-image';

/** The model that only practises looks at nothing, but an author can practise with pictures too. */
const seesImages = (model: LanguageModel | undefined) => model?.seesImages ?? true;

const aliasOf = (model: LanguageModel | undefined) => model?.name ?? 'practice';

/** The models that an author can choose: the connected one, or the one that only practises. */
export function modelCatalog(model: LanguageModel | undefined) {
  const alias = aliasOf(model);
  const entry = {
    alias,
    name: model?.name ?? '练习模型（未连接语言模型）',
    isDefault: true,
    imageInput: seesImages(model),
    capabilities: {
      image: seesImages(model),
      contextWindow: CONTEXT_TOKENS,
      maxOutputTokens: 0,
      reasoning: false,
    },
  };
  const images = model ? [] : [{ alias: IMAGE_ALIAS, name: '练习画板（未连接图片模型）' }];
  return {
    models: [entry],
    writingModels: [entry],
    imageModels: images,
    videoModels: [],
    defaultAlias: alias,
    writingDefaultAlias: alias,
    imageDefaultAlias: images[0]?.alias ?? '',
    videoDefaultAlias: '',
  };
}

export function accessFor(
  model: LanguageModel | undefined,
  runId: string,
  token: string,
): DesktopAiAccess {
  const alias = aliasOf(model);
  return {
    authMode: 'run-token',
    runId,
    token,
    model: alias,
    modelConfig: {
      input: seesImages(model) ? ['text', 'image'] : ['text'],
      contextTokens: CONTEXT_TOKENS,
      contextWindow: CONTEXT_TOKENS,
      defaultReasoningEffort: 'low',
      supportedReasoningEfforts: ['low'],
      supportsReasoningSummaries: true,
    },
    // They would have the agent's own model write each chapter once more, and the author pay for both.
    writingTools: {},
    imageGeneration: { enabled: !model, available: !model, model: model ? '' : IMAGE_ALIAS },
  };
}
