import { DEFAULT_EXPERT_ID } from '../../../shared/builtInExperts';
import { inOneLine } from '../../../shared/paths';
import type { ProjectScene } from '../../../shared/records/project';
import type { AgentRunInput } from '../../../shared/records/run';
import type { SkillInstruction, SkillMetadata } from '../../skills/resolveSkills';
import { dramaSkillNames } from './shortDrama';

const keyOf = (name: string) => name.trim().toLowerCase();

/** The names without blanks and repeats, as they were first written. */
export function uniqueSkillNames(names: readonly string[]): string[] {
  const byKey = new Map<string, string>();
  for (const name of names) {
    const key = keyOf(name);
    if (key && !byKey.has(key)) byKey.set(key, name.trim());
  }
  return [...byKey.values()];
}

/**
 * The message with its skills and those that its agent may use. A skill that the author names himself
 * always counts, and those of a short drama belong to the expert with whom everybody starts.
 */
export function withSkillScope(input: AgentRunInput, scene: ProjectScene): AgentRunInput {
  const skillNames = uniqueSkillNames(input.skillNames);
  const { allowedSkillNames: scope, expertId } = input;
  if (!scope) return { ...input, skillNames };
  const isDrama = scene === 'short-drama' && expertId === DEFAULT_EXPERT_ID;
  const allowedSkillNames = [...scope, ...(isDrama ? dramaSkillNames : []), ...skillNames];
  return { ...input, skillNames, allowedSkillNames: uniqueSkillNames(allowedSkillNames) };
}

const twinOf = (key: string) =>
  key.startsWith('builtin/') ? key.slice('builtin/'.length) : `builtin/${key}`;

/** The skills that the agent may open by itself, besides those that were asked for. */
export function optionalSkillNamesForExpertScope(
  allowedSkillNames: readonly string[] | undefined,
  activeSkillNames: readonly string[],
  installedSkillNames: readonly string[] = [],
): string[] {
  const active = new Set(activeSkillNames.map(keyOf).flatMap((key) => [key, twinOf(key)]));
  return uniqueSkillNames(allowedSkillNames ?? installedSkillNames).filter(
    (name) => !active.has(keyOf(name)),
  );
}

export function skillInstructionsBlock(skills: readonly SkillInstruction[]): string {
  if (skills.length === 0) {
    return 'No Skill was explicitly requested. Act as a general local writing assistant.';
  }
  return [
    'Explicitly requested local Skill instructions:',
    '',
    ...skills.flatMap(({ name, path, text }) => [
      inOneLine(`--- skill: /${name} (${path}) ---`),
      text,
      '',
    ]),
  ].join('\n');
}

export function availableSkillMetadataBlock(
  { allowedSkillNames }: Pick<AgentRunInput, 'allowedSkillNames'>,
  skills: readonly SkillMetadata[],
): string {
  if (allowedSkillNames?.length === 0) {
    return 'The current expert scope does not allow any Skill. Do not use Skill instructions for this request.';
  }
  if (skills.length === 0) {
    return allowedSkillNames
      ? 'The current expert scope has no additional matching local Skill instructions beyond explicitly requested Skills. Do not use Skills outside this scope.'
      : 'No local Skill is installed in this project. Act as a general local writing assistant.';
  }
  const opening = allowedSkillNames
    ? [
        'Available Skills within the current expert scope:',
        'These Skills are allowed but not automatically active. If one is useful, read its SKILL.md from the listed path before applying it. Do not use Skills outside the current expert scope.',
      ]
    : [
        'Available Skills installed in this project:',
        'These Skills are installed in this project but not automatically active. If one is useful, read its SKILL.md from the listed path before applying it.',
      ];
  return [
    ...opening,
    '',
    ...skills.flatMap(({ name, path, description }) =>
      [`--- available skill: /${name} (${path}) ---`, `Description: ${description}`, ''].map(
        inOneLine,
      ),
    ),
  ].join('\n');
}
