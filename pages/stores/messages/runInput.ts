import { fileReferencesFromInstruction, skillNamesFromInstruction } from '../../../shared/mentions';
import type { ExpertRecord } from '../../../shared/records/expert';
import type {
  AgentRunInput,
  RunExpert,
  RunModels,
  RunReference,
} from '../../../shared/records/run';
import {
  DEFAULT_CONVERSATION_MODE,
  expertDisplayName,
  expertPromptFields,
  expertSkillNames,
  FREE_MODE,
  isLocalExpert,
} from '../conversationModes';

export interface RunInputParts extends RunModels {
  readonly projectId: string;
  readonly conversationId: string;
  readonly clientRunId: string;
  readonly instruction: string;
  readonly conversationMode?: string;
  readonly experts?: readonly ExpertRecord[];
  readonly imageGenerationEnabled?: boolean;
  readonly externalReferences?: readonly RunReference[];
  /** The paths of the project: they decide where a file's name in the text ends. */
  readonly projectPaths?: readonly string[];
}

const named = <K extends string>(key: K, value = '') =>
  (value.trim() ? { [key]: value.trim() } : {}) as { readonly [N in K]?: string };

/** Who answers in this mode. */
export function expertFields(mode: string, experts: readonly ExpertRecord[]): RunExpert {
  const allowedSkillNames = expertSkillNames(mode, experts);
  return {
    ...(isLocalExpert(mode) && { localExpertId: mode }),
    ...(mode !== FREE_MODE && !isLocalExpert(mode) && { expertId: mode }),
    ...named('expertName', expertDisplayName(mode, experts)),
    ...expertPromptFields(mode, experts),
    ...(allowedSkillNames && { allowedSkillNames }),
  };
}

/** Everything that a run needs to know, from what stands in the composer and the settings. */
export function buildAgentRunInput({
  projectId,
  conversationId,
  clientRunId,
  instruction,
  conversationMode: mode = DEFAULT_CONVERSATION_MODE,
  experts = [],
  externalReferences = [],
  projectPaths = [],
  ...parts
}: RunInputParts): AgentRunInput {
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
    ...expertFields(mode, experts),
    skillNames: skillNamesFromInstruction(instruction),
    references: [
      ...fileReferencesFromInstruction(instruction, projectPaths),
      ...externalReferences,
    ],
  };
}
