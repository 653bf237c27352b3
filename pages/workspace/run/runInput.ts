import {
  DEFAULT_EXPERT_ID,
  DEFAULT_EXPERT_NAME,
  DEFAULT_EXPERT_SKILL,
  EXPERT_WRITER_SYSTEM_PROMPT,
} from '../../../shared/builtInExperts';
import { fileReferencesFromInstruction, skillNamesFromInstruction } from '../../../shared/mentions';
import type { ExpertRecord } from '../../../shared/records/expert';
import type { AgentRunInput, RunReference } from '../../../shared/records/run';
import { FREE_MODE } from '../../stores/workspaceStore';

/** One conversation mode on offer. */
export interface ExpertOption {
  readonly value: string;
  readonly label: string;
  readonly description?: string;
  readonly skillNames?: readonly string[];
  readonly systemPrompt?: string;
}

export const isLocalExpert = (mode: string): boolean => mode.startsWith('local-expert-');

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
  return name || (mode === DEFAULT_EXPERT_ID ? DEFAULT_EXPERT_NAME : undefined);
}

const uniqueTrimmedNames = (names: readonly string[]): string[] => [
  ...new Set(names.map((name) => name.trim()).filter(Boolean)),
];

const enabledExpert = (mode: string, experts: readonly ExpertRecord[]) =>
  experts.find(({ id, enabled }) => id === mode && enabled);

/** The skills that a mode allows; absent means all of them, an empty list none. */
export function expertSkillNames(
  mode: string,
  experts: readonly ExpertRecord[],
): readonly string[] | undefined {
  if (!mode || mode === FREE_MODE) return undefined;
  const expert = enabledExpert(mode, experts);
  if (expert) return uniqueTrimmedNames(expert.skillNames);
  return mode === DEFAULT_EXPERT_ID ? [DEFAULT_EXPERT_SKILL] : [];
}

function expertPromptFields(
  mode: string,
  experts: readonly ExpertRecord[],
): Pick<AgentRunInput, 'expertSystemPrompt' | 'expertPromptMode'> {
  if (mode === FREE_MODE) return {};
  const expert = enabledExpert(mode, experts);
  const prompt =
    expert?.systemPrompt?.trim() ||
    (mode === DEFAULT_EXPERT_ID ? EXPERT_WRITER_SYSTEM_PROMPT : undefined);
  return {
    ...(prompt && { expertSystemPrompt: prompt }),
    expertPromptMode: expert?.promptMode === 'replace' ? 'replace' : 'append',
  };
}

export interface RunInputParts {
  readonly projectId: string;
  readonly conversationId: string;
  readonly clientRunId: string;
  readonly instruction: string;
  readonly conversationMode?: string;
  readonly experts?: readonly ExpertRecord[];
  readonly model?: string;
  readonly writingModel?: string;
  readonly imageModel?: string;
  readonly imageGenerationEnabled?: boolean;
  readonly externalReferences?: readonly RunReference[];
  /** The paths of the project: they decide where a file's name in the text ends. */
  readonly projectPaths?: readonly string[];
}

const named = <K extends string>(key: K, value = '') =>
  (value.trim() ? { [key]: value.trim() } : {}) as { readonly [N in K]?: string };

/** Everything that a run needs to know, from what stands in the composer and the settings. */
export function buildAgentRunInput({
  projectId,
  conversationId,
  clientRunId,
  instruction,
  conversationMode: mode = DEFAULT_EXPERT_ID,
  experts = [],
  externalReferences = [],
  projectPaths = [],
  ...parts
}: RunInputParts): AgentRunInput {
  const allowedSkillNames = expertSkillNames(mode, experts);
  return {
    projectId,
    conversationId,
    clientRunId,
    instruction,
    language: 'zh-CN',
    outputKind: 'assistant-response',
    imageGenerationEnabled: parts.imageGenerationEnabled ?? false,
    ...named('model', parts.model),
    ...named('writingModel', parts.writingModel),
    ...named('imageModel', parts.imageModel),
    ...(isLocalExpert(mode) && { localExpertId: mode }),
    ...(mode !== FREE_MODE && !isLocalExpert(mode) && { expertId: mode }),
    ...expertPromptFields(mode, experts),
    ...(allowedSkillNames && { allowedSkillNames }),
    skillNames: skillNamesFromInstruction(instruction),
    references: [
      ...fileReferencesFromInstruction(instruction, projectPaths),
      ...externalReferences,
    ],
  };
}
