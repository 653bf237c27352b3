/** How every run token of the service begins; the host refuses any other. */
export const RUN_TOKEN_PREFIX = 'ikr_';

export type WritingTool = 'idea' | 'outline' | 'setting' | 'body';

/** The service's leave for one run to use its models. */
export interface DesktopAiAccess {
  readonly authMode: 'run-token';
  readonly runId: string;
  readonly token: string;
  readonly baseUrl?: string;
  readonly model: string;
  readonly modelConfig: {
    readonly input: readonly ('text' | 'image')[];
    readonly contextTokens: number;
    readonly contextWindow: number;
    readonly defaultReasoningEffort: string;
    readonly supportedReasoningEfforts: readonly string[];
    readonly supportsReasoningSummaries: boolean;
  };
  readonly writingTools: Partial<
    Record<WritingTool, { readonly model: string; readonly systemPrompt: string }>
  >;
  readonly imageGeneration: {
    readonly enabled: boolean;
    readonly available: boolean;
    readonly model: string;
  };
}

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

export interface ModelCatalog {
  readonly models: readonly ChatModel[];
  readonly writingModels: readonly ChatModel[];
  readonly imageModels: readonly ChatModel[];
  readonly videoModels: readonly ChatModel[];
  readonly defaultAlias: string;
  readonly writingDefaultAlias: string;
  readonly imageDefaultAlias: string;
  readonly videoDefaultAlias: string;
}
