import { inOneLine } from '../../../shared/paths';
import type { ProjectRecord } from '../../../shared/records/project';
import type { AgentRunInput, RunReference } from '../../../shared/records/run';
import { DEFAULT_OUTPUT_LANGUAGE } from '../../constants';

const listSkills = (names: readonly string[]) =>
  names.length > 0 ? names.map((name) => `/${name}`).join(', ') : 'none';

function describeExpertPrompt({ expertSystemPrompt, expertPromptMode }: AgentRunInput): string {
  const prompt = expertSystemPrompt?.trim();
  return prompt ? `${expertPromptMode ?? 'append'} (${prompt.length} chars)` : 'none';
}

function describeReference({ kind, path, label, range }: RunReference): string {
  const lines = range ? `:${range.startLine}-${range.endLine}` : '';
  return `${kind}: ${path || label}${lines}`;
}

/** The end of every prompt: where the agent works, with what, and what the author wrote. */
export function formatPrompt(
  input: AgentRunInput,
  project: ProjectRecord,
  referenceDetails: string,
  conversationHistoryBlock: string,
): string {
  const scope = input.allowedSkillNames;
  const references = input.references.map(describeReference);
  const lines = [
    `Project: ${project.name}`,
    `Project folder: ${project.folderPath}`,
    `Language: ${input.language || DEFAULT_OUTPUT_LANGUAGE}`,
    `Model: ${input.model?.trim() || 'default'}`,
    `Skills: ${listSkills(input.skillNames)}`,
    `Expert skill scope: ${scope ? listSkills(scope) : 'unrestricted'}`,
    `Expert system prompt: ${describeExpertPrompt(input)}`,
    `Output kind: ${input.outputKind || 'assistant-response'}`,
    '',
    'References:',
    ...(references.length > 0 ? references : ['none']),
  ];
  let { instruction } = input;
  // The author has picked these names, and not written them.
  for (const { path } of input.references) {
    if (path) instruction = instruction.replaceAll(path, () => inOneLine(path));
  }
  return [
    ...lines.map(inOneLine),
    '',
    'Referenced content:',
    referenceDetails || 'none',
    '',
    conversationHistoryBlock,
    'User instruction:',
    instruction,
  ].join('\n');
}
