/** `managed`: the maker's service; `custom`: a chat-completions endpoint of the author's own. */
export type ModelGatewayMode = 'managed' | 'custom';

export interface ModelGatewayInput {
  readonly mode: ModelGatewayMode;
  readonly baseUrl: string;
  readonly model: string;
  /** Empty: the stored one. */
  readonly apiKey: string;
}

/** What a page may know of the settings; the key itself stays in the host. */
export interface ModelGatewayStatus {
  readonly mode: ModelGatewayMode;
  readonly baseUrl: string;
  readonly model: string;
  readonly hasApiKey: boolean;
  readonly updatedAt?: string;
}

export interface ModelGatewayTestResult {
  readonly ok: boolean;
  readonly latencyMs: number;
  readonly message: string;
}
