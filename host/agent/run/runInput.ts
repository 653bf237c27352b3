import { isRecord, listOf, textOf } from '../../../shared/jsonValues';
import type { AgentRunInput, RunReference } from '../../../shared/records/run';
import { normalizeRunMessageSnapshot } from '../../../shared/runMessage';
import { DEFAULT_OUTPUT_LANGUAGE } from '../../constants';

const stringOr = <T>(value: unknown, otherwise: T) =>
  typeof value === 'string' ? value : otherwise;

const stringsOf = (value: unknown) =>
  listOf(value).filter((entry): entry is string => typeof entry === 'string');

function promptModeOf(mode: unknown, prompt: string | undefined) {
  if (mode === 'replace') return 'replace';
  return prompt ? 'append' : undefined;
}

/**
 * Puts what a page or another host service sent into its one form. It never fails: the steps that
 * follow refuse what cannot run.
 */
export function normalizeAgentRunInput(raw: unknown): AgentRunInput {
  const input = isRecord(raw) ? raw : {};
  const base = {
    projectId: String(input.projectId ?? ''),
    conversationId: stringOr(input.conversationId, undefined),
    model: textOf(input.model),
    imageGenerationEnabled: input.imageGenerationEnabled === true,
    language: textOf(input.language) ? String(input.language) : DEFAULT_OUTPUT_LANGUAGE,
  };
  if (typeof input.instruction !== 'string') {
    // Older pages sent a brief and a mode, and nothing else that counts.
    return {
      ...base,
      instruction: stringOr(input.brief, ''),
      messageSource: 'manual',
      skillNames: [],
      references: [],
      outputKind: stringOr(input.mode, 'assistant-response'),
    };
  }
  const expertSystemPrompt = textOf(input.expertSystemPrompt);
  return {
    ...base,
    clientRunId: stringOr(input.clientRunId, undefined),
    writingModel: textOf(input.writingModel),
    imageModel: textOf(input.imageModel),
    instruction: input.instruction,
    messageSource: input.messageSource === 'auto-follow-up' ? 'auto-follow-up' : 'manual',
    runMessage: normalizeRunMessageSnapshot(input.runMessage),
    skillNames: stringsOf(input.skillNames),
    allowedSkillNames: Array.isArray(input.allowedSkillNames)
      ? stringsOf(input.allowedSkillNames)
      : undefined,
    localExpertId: stringOr(input.localExpertId, undefined),
    expertId: textOf(input.expertId),
    expertName: textOf(input.expertName),
    expertSystemPrompt,
    expertPromptMode: promptModeOf(input.expertPromptMode, expertSystemPrompt),
    references: listOf(input.references) as readonly RunReference[],
    outputKind: stringOr(input.outputKind, 'assistant-response'),
  };
}

/** Hidden branch runs have no author before them. */
export const isHiddenBranch = ({ outputKind }: Pick<AgentRunInput, 'outputKind'>): boolean =>
  outputKind.startsWith('background-');
