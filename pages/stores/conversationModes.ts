import {
  DEFAULT_EXPERT_ID,
  DEFAULT_EXPERT_NAME,
  DEFAULT_EXPERT_SKILL,
  EXPERT_WRITER_SYSTEM_PROMPT,
} from '../../shared/builtInExperts';
import { textsOf } from '../../shared/jsonValues';
import type { ExpertRecord } from '../../shared/records/expert';
import type { AgentRunInput } from '../../shared/records/run';

/** The conversation mode without an expert; every other mode is an expert's id. */
export const FREE_MODE = 'free';
export const DEFAULT_CONVERSATION_MODE = DEFAULT_EXPERT_ID;

/** One conversation mode on offer. */
export interface ExpertOption {
  readonly value: string;
  readonly label: string;
  readonly description?: string;
  readonly skillNames?: readonly string[];
  readonly systemPrompt?: string;
}

export const isLocalExpert = (mode: string): boolean => mode.startsWith('local-expert-');

/** Whether an author has deleted the expert of this mode; nobody can tell until the experts are read. */
export const isDeletedExpert = (mode: string, experts: readonly ExpertRecord[]): boolean =>
  isLocalExpert(mode) && experts.length > 0 && !experts.some(({ id }) => id === mode);

/**
 * Who answers in this mode for now. The service may be away, or fail to name an expert once: a
 * conversation stays theirs, and finds them again.
 */
export function expertInForce(mode: string, experts: readonly ExpertRecord[]): string {
  if (mode === FREE_MODE || isLocalExpert(mode) || experts.length === 0) return mode;
  const enabled = experts.filter((expert) => expert.enabled);
  if (enabled.some(({ id }) => id === mode)) return mode;
  return enabled[0]?.id ?? DEFAULT_CONVERSATION_MODE;
}

export const byExpertOrder = (a: ExpertRecord, b: ExpertRecord): number =>
  (a.sortOrder ?? 0) - (b.sortOrder ?? 0) || a.name.localeCompare(b.name, 'zh-CN');

export const buildExpertOptions = (experts: readonly ExpertRecord[]): ExpertOption[] => [
  ...experts
    .filter(({ enabled }) => enabled)
    .toSorted(byExpertOrder)
    .map(({ id, name, description, skillNames, systemPrompt }) => ({
      value: id,
      label: name,
      skillNames,
      ...(description && { description }),
      ...(systemPrompt && { systemPrompt }),
    })),
  { value: FREE_MODE, label: '自由模式' },
];

/** Who answers in this mode, by name; nobody in particular in free mode. */
export function expertDisplayName(
  mode: string | undefined,
  experts: readonly ExpertRecord[],
): string | undefined {
  if (!mode || mode === FREE_MODE) return undefined;
  const name = experts.find(({ id }) => id === mode)?.name.trim();
  return name || (isLocalExpert(mode) ? undefined : DEFAULT_EXPERT_NAME);
}

const enabledExpert = (mode: string, experts: readonly ExpertRecord[]) =>
  experts.find(({ id, enabled }) => id === mode && enabled);

/**
 * The skills that a mode allows; absent means all of them, an empty list none. The writing expert stands in
 * for one of the service's that is not known, as the composer says.
 */
export function expertSkillNames(
  mode: string,
  experts: readonly ExpertRecord[],
): readonly string[] | undefined {
  if (!mode || mode === FREE_MODE) return undefined;
  const expert = enabledExpert(mode, experts);
  if (expert) return [...new Set(textsOf(expert.skillNames))];
  return isLocalExpert(mode) ? [] : [DEFAULT_EXPERT_SKILL];
}

/** Whom the agent is to be in this mode. */
export function expertPromptFields(
  mode: string,
  experts: readonly ExpertRecord[],
): Pick<AgentRunInput, 'expertSystemPrompt' | 'expertPromptMode'> {
  if (mode === FREE_MODE) return {};
  const expert = enabledExpert(mode, experts);
  const isWriter = mode === DEFAULT_EXPERT_ID || !(expert || isLocalExpert(mode));
  const prompt =
    expert?.systemPrompt?.trim() || (isWriter ? EXPERT_WRITER_SYSTEM_PROMPT : undefined);
  return {
    ...(prompt && { expertSystemPrompt: prompt }),
    expertPromptMode: expert?.promptMode === 'replace' ? 'replace' : 'append',
  };
}
