/** A persona of the agent, with the skills that it works with. */
export interface ExpertRecord {
  readonly id: string;
  /** Official ones come from the service, local ones were written by the author. */
  readonly origin?: 'official' | 'local';
  readonly name: string;
  readonly description?: string;
  readonly skillNames: readonly string[];
  readonly systemPrompt?: string;
  readonly promptMode: 'append' | 'replace';
  readonly enabled: boolean;
  readonly sortOrder?: number;
  readonly samplePrompts: readonly string[];
  readonly createdAt?: string;
  readonly updatedAt?: string;
  readonly skillBindings?: readonly SkillBinding[];
}

export interface SkillBinding {
  readonly skillKey: string;
  /** Shown when the skill itself is gone. */
  readonly lastKnownName: string;
}

export const MAX_EXPERT_SKILLS = 15;

/** What the author fills in for an expert of their own. */
export interface LocalExpertInput {
  readonly name: string;
  readonly description?: string;
  readonly systemPrompt: string;
  readonly skillBindings: readonly SkillBinding[];
}
