/** Whether the agent program that ships with the workbench is there. */
export interface AgentRuntimeStatus {
  /** Absent in a plain browser, which has no host to ask. */
  readonly phase?: 'ready' | 'unavailable';
  readonly message?: string;
  readonly error?: string;
  readonly selected?: {
    readonly source: 'embedded';
    readonly command: string;
    readonly version: string;
    readonly rootPath: string;
  };
  readonly embedded: { readonly exists: boolean; readonly version?: string };
  readonly update: { readonly enabled: boolean; readonly error?: string };
}

export interface AgentSetupStatus {
  readonly enabled: boolean;
  readonly shouldPrompt: boolean;
  readonly configured: boolean;
  readonly profile: string;
  readonly profileRoot: string;
  readonly configPath: string;
  readonly authPath: string;
  readonly runtimeAvailable: boolean;
}

/** The author's own instructions, which every turn of the agent gets. */
export interface AgentInstructions {
  readonly content: string;
  readonly defaultContent: string;
  readonly configPath: string;
  readonly profile: string;
  readonly profileRoot: string;
  readonly saved: boolean;
}
