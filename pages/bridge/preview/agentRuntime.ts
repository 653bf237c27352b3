/** What a plain browser shows in the place of the agent program and its settings. */

const PROFILE = { profile: 'dorvane', profileRoot: 'browser-preview/.openclaw-dorvane' };

export const previewRuntimeStatus = () => ({
  embedded: { exists: false },
  updated: { exists: false },
  env: { exists: false },
  update: { enabled: false, error: '浏览器预览无法连接应用内置的写作助手运行环境。' },
});

export const previewSetupStatus = () => ({
  ...PROFILE,
  enabled: false,
  shouldPrompt: false,
  configured: false,
  disabledByFlag: 'browser-preview',
  configPath: `${PROFILE.profileRoot}/openclaw.json`,
  authPath: `${PROFILE.profileRoot}/agents/main/agent/auth-profiles.json`,
  runtimeAvailable: false,
  reason: '浏览器预览无法写入 Inkloom Agent 配置。',
});

const DEFAULT_AGENTS_CONFIG = {
  defaults: {
    contextTokens: 1_000_000,
    contextLimits: {
      toolResultMaxChars: 800_000,
      memoryGetMaxChars: 24_000,
      memoryGetDefaultLines: 240,
      postCompactionMaxChars: 4000,
    },
    startupContext: {
      enabled: true,
      applyOn: ['new', 'reset'],
      dailyMemoryDays: 3,
      maxFileBytes: 16_384,
      maxFileChars: 2400,
      maxTotalChars: 8000,
    },
    contextPruning: {
      mode: 'cache-ttl',
      ttl: '12h',
      keepLastAssistants: 4,
      softTrimRatio: 0.65,
      hardClearRatio: 0.88,
      minPrunableToolChars: 12_000,
      softTrim: { maxChars: 12_000, headChars: 6000, tailChars: 6000 },
      hardClear: {
        enabled: true,
        placeholder: '[tool result cleared after context pruning]',
      },
    },
    compaction: {
      mode: 'default',
      reserveTokens: 24_000,
      keepRecentTokens: 12_000,
      reserveTokensFloor: 20_000,
      maxHistoryShare: 0.5,
      customInstructions:
        'Preserve user goals, active files, tool outcomes, configuration decisions, unresolved risks, and exact identifiers or file paths.',
      identifierPolicy: 'strict',
      recentTurnsPreserve: 4,
      qualityGuard: { enabled: true, maxRetries: 1 },
      midTurnPrecheck: { enabled: true },
      postIndexSync: 'async',
      postCompactionSections: ['Session Startup', 'Red Lines'],
      timeoutSeconds: 600,
      memoryFlush: {
        enabled: true,
        softThresholdTokens: 4000,
        forceFlushTranscriptBytes: '4mb',
      },
      truncateAfterCompaction: true,
      maxActiveTranscriptBytes: '8mb',
      notifyUser: false,
    },
  },
};

export const previewInstructions = (content?: string) => {
  const defaultContent = JSON.stringify(DEFAULT_AGENTS_CONFIG, null, 2);
  return {
    ...PROFILE,
    content: content ?? defaultContent,
    defaultContent,
    configPath: 'browser-preview/openclaw-agents-config-override.json',
    saved: content !== undefined,
    ...(content !== undefined && { updatedAt: new Date().toISOString() }),
  };
};
