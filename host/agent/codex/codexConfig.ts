import type { JsonRecord } from '../../../shared/jsonValues';
import type { DesktopAiAccess } from '../../../shared/records/aiAccess';

/** What the service tells of the model that it granted. */
export type ModelConfig = Partial<DesktopAiAccess['modelConfig']>;

const BASE_INSTRUCTIONS =
  'You are a writing assistant. Follow the provided writing instructions and save requested files in the workspace. Before a group of tool calls, give one short progress update in the user’s language, describing the next action or verified finding. Put this update in ordinary assistant text, not in reasoning. Do not expose internal deliberation, repeat the same update, or narrate every individual command. For a simple answer, respond directly.';

const WINDOWS_INSTRUCTIONS =
  'Change texts with apply_patch only, never with shell commands, which put a byte-order mark before what they write. Write `curl.exe` where you mean curl, since that name alone belongs to another command.';

const DEFAULT_CONTEXT = 128_000;

/**
 * How long the agent program waits for a model or a tool. The host ends what takes too long: on Windows the clock
 * of this program goes on while the machine sleeps, over a question for a weekend.
 */
export const PATIENCE_S = 7 * 24 * 3600;

function usableContextPercent({ contextWindow, contextTokens }: ModelConfig): number {
  const window = contextWindow ?? DEFAULT_CONTEXT;
  const percent = Math.floor((100 * (contextTokens ?? window)) / window);
  return Math.min(100, Math.max(1, percent));
}

/** The agent program's catalogue of models, which holds the one model of the turn. */
export function modelCatalogue(
  model: string,
  config: ModelConfig = {},
  platform: string = process.platform,
): JsonRecord {
  const efforts = config.supportedReasoningEfforts?.length
    ? config.supportedReasoningEfforts
    : ['low'];
  const entry = {
    slug: model,
    display_name: model,
    description: 'Inkloom writing provider',
    visibility: 'list',
    supported_in_api: true,
    priority: 1,
    experimental_supported_tools: [],
    base_instructions:
      platform === 'win32' ? `${BASE_INSTRUCTIONS} ${WINDOWS_INSTRUCTIONS}` : BASE_INSTRUCTIONS,
    default_reasoning_level: config.defaultReasoningEffort ?? 'low',
    supported_reasoning_levels: efforts.map((effort) => ({ effort, description: 'Writing' })),
    shell_type: 'shell_command',
    apply_patch_tool_type: 'freeform',
    context_window: config.contextWindow ?? DEFAULT_CONTEXT,
    effective_context_window_percent: usableContextPercent(config),
    supports_reasoning_summaries: config.supportsReasoningSummaries === true,
    support_verbosity: false,
    supports_parallel_tool_calls: false,
    prefer_websockets: false,
    use_responses_lite: false,
    input_modalities: config.input ?? ['text'],
    truncation_policy: { mode: 'tokens', limit: 10_000 },
  };
  return { models: [entry] };
}

interface ConfigInput {
  readonly baseUrl: string;
  readonly modelCatalogPath: string;
  /** Everything that the agent's commands see of the environment. */
  readonly commandEnv: Readonly<Record<string, string>>;
}

/**
 * The agent program reaches models only through the relay, repeats no request by itself, and gives
 * its commands no token. A key that it does not know it ignores without a word.
 */
export const codexConfig = ({ baseUrl, modelCatalogPath, commandEnv }: ConfigInput) => ({
  model_provider: 'inkloom',
  forced_login_method: 'api',
  model_catalog_json: modelCatalogPath,
  show_raw_agent_reasoning: false,
  suppress_unstable_features_warning: true,
  model_providers: {
    inkloom: {
      name: 'Inkloom',
      base_url: baseUrl,
      wire_api: 'responses',
      env_key: 'INKLOOM_RUN_TOKEN',
      requires_openai_auth: false,
      request_max_retries: 0,
      stream_max_retries: 0,
      stream_idle_timeout_ms: PATIENCE_S * 1000,
      supports_websockets: false,
    },
  },
  features: {
    multi_agent: false,
    shell_snapshot: false,
    code_mode_host: false,
    code_mode: false,
    goals: false,
    apps: false,
    plugins: false,
    remote_plugin: false,
    plugin_sharing: false,
    skip_host_skill_discovery: true,
    // Otherwise a chapter from Windows gets lines that end in two ways.
    apply_patch_preserve_line_endings: true,
    // Otherwise a refused connection is tried again for ever, in spite of the zero retries.
    unbounded_connection_retries: false,
  },
  // A login shell sets PATH anew and loses the tool folders.
  allow_login_shell: false,
  tools: {
    update_plan: { enabled: true },
    experimental_request_user_input: { enabled: false },
  },
  // A work's folder may hold skills of a stranger: they would stand among the workbench's own words.
  skills: { bundled: { enabled: false }, include_instructions: false },
  analytics: { enabled: false },
  shell_environment_policy: {
    inherit: 'none',
    exclude: ['INKLOOM_RUN_TOKEN', 'INKLOOM_MCP_TOKEN'],
    set: commandEnv,
  },
});
