/** Whether the agent program that ships with the workbench is there. */
export interface AgentRuntimeStatus {
  readonly phase: 'ready' | 'unavailable';
  readonly message?: string;
  readonly error?: string;
  readonly selected?: {
    readonly source: 'embedded';
    readonly command: string;
    readonly version: string;
    readonly rootPath: string;
  };
  readonly embedded: { readonly exists: boolean; readonly version?: string };
  readonly update: { readonly enabled: false };
}

export interface AgentSetupStatus {
  readonly enabled: true;
  readonly shouldPrompt: false;
  readonly configured: true;
  readonly profile: 'codex';
  readonly profileRoot: string;
  readonly configPath: string;
  readonly authPath: '';
  readonly runtimeAvailable: boolean;
}

/** The author's own instructions, which every turn of the agent gets. */
export interface AgentInstructions {
  readonly content: string;
  readonly defaultContent: '';
  readonly configPath: string;
  readonly profile: 'codex';
  readonly profileRoot: string;
  readonly saved: boolean;
}
