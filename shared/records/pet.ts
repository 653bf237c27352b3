export interface PetPreferences {
  readonly enabled: boolean;
}

export type PetAnimation =
  | 'idle'
  | 'running'
  | 'running-left'
  | 'running-right'
  | 'waving'
  | 'jumping'
  | 'failed'
  | 'waiting'
  | 'review';

export interface PetRunContext {
  readonly projectId: string;
  readonly projectName: string;
  readonly runId: string;
  /** The key of its conversation. */
  readonly runKey: string;
  readonly title: string;
}

export interface PetState {
  readonly animation: PetAnimation;
  /** For developers, such as "agent-run-started". */
  readonly reason: string;
  readonly updatedAt: string;
  readonly run?: PetRunContext;
  /** The author's look, where the pet cannot read it itself, under the names of the settings. */
  readonly look?: Readonly<Record<string, string>>;
}
