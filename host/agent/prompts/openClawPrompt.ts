import type { ProjectRecord } from '../../../shared/records/project';
import type { AgentRunInput } from '../../../shared/records/run';
import type { AppConfig } from '../../../shared/records/shell';
import { buildProjectSiteUpdateGuidance } from '../../projects/archive/updateGuidance';
import { isBookContainer } from '../../projects/stateRoots';
import type { SkillInstruction, SkillMetadata } from '../../skills/resolveSkills';
import { isHiddenBranch } from '../run/runInput';
import { libraryRules } from './libraryRules';
import { describeOtherEncodings, describeTraditional } from './missedDocuments';
import {
  defaultAgentPromptModules,
  type PromptModuleKey,
  resolvePromptModuleConfig,
} from './modules';
import {
  buildDramaProjectSiteUpdateGuidance,
  buildShortDramaRequirementsBlock,
} from './shortDrama';
import { availableSkillMetadataBlock, skillInstructionsBlock } from './skillScope';
import { stripNullBytes } from './stripNullBytes';
import { formatPrompt } from './taskContext';

interface HostTool {
  readonly toolName: string;
}

export interface PromptAssemblyOptions {
  readonly appConfig?: Pick<AppConfig, 'values'>;
  readonly project: ProjectRecord;
  readonly language: string;
  /** The requested skills that the expert's scope admits. */
  readonly skills: readonly SkillInstruction[];
  /** Further skills that the agent may open by itself. */
  readonly availableSkills: readonly SkillMetadata[];
  readonly referenceDetails: string;
  readonly conversationHistoryBlock: string;
  /** The writing tools that this turn offers, by name. */
  readonly writingTools: readonly string[];
  readonly hostAskUserTool?: HostTool;
  readonly hostSubagentTool?: HostTool & { readonly parentRunToken: string };
  readonly hostProjectSiteTool?: HostTool;
  readonly projectSiteSitemap?: string;
  readonly projectSiteAuditHint?: string;
  readonly goalDirective?: string;
  /** What the work's folder has to say of itself. */
  readonly projectInstructions: string;
  /** The work's documents that are not in UTF-8. */
  readonly otherEncodings?: readonly string[];
  /** Those in traditional characters, where others are in simplified ones. */
  readonly traditional?: readonly string[];
}

function section(title: string, ...pieces: readonly (string | false | undefined)[]): string {
  const body = pieces.filter(Boolean).join('\n');
  return body && `## ${title}\n\n${body}`;
}

/** Our own rules name each writing tool on a line of its own; those that are not there say nothing. */
const withoutMissingTools = (text: string, offered: readonly string[]) =>
  text
    .split('\n')
    .filter((line) => {
      const tool = /^- `(inkloom-[a-z-]+)`/.exec(line)?.[1];
      return tool === undefined || offered.includes(tool);
    })
    .join('\n');

const expertSystemPromptBlock = ({ expertSystemPrompt, expertPromptMode }: AgentRunInput) => {
  const prompt = expertSystemPrompt?.trim();
  if (!prompt) return '';
  return expertPromptMode === 'replace'
    ? `Expert system prompt (replacement):\n${prompt}\n\nTreat this expert prompt as the active assistant identity and domain behavior. Runtime safety, tool, file, and host integration rules in this prompt still apply.`
    : `Expert system prompt (additional):\n${prompt}\n\nApply this expert prompt in addition to the host runtime rules.`;
};

/** Authors ask for a skill wherever they are, and one that lies elsewhere is never found again. */
const skillMakingRule =
  'A Skill is made or changed only in a message that ends with a 客户端技能创建上下文. When the author asks for that in any other message, look for no place of your own and write no Skill: answer with the finished line for them to send, which begins with `/创建技能 `.';

/** The whole prompt of one agent turn. A section speaks only of tools that the turn offers. */
export function buildOpenClawPrompt(input: AgentRunInput, options: PromptAssemblyOptions): string {
  const { project, hostAskUserTool, hostSubagentTool, hostProjectSiteTool } = options;
  const isHidden = isHiddenBranch(input);
  const isForBooks = isBookContainer(project);
  // Who takes a book apart has no author to ask and no work to keep up.
  const workSection = isForBooks ? () => '' : section;
  const isDrama = project.scene === 'short-drama';
  const rules = (key: PromptModuleKey) => resolvePromptModuleConfig(options.appConfig, key);

  const expertPrompt = expertSystemPromptBlock(input);
  const isReplaced = expertPrompt !== '' && input.expertPromptMode === 'replace';

  const writingRules = rules('writingTools');
  const writing =
    writingRules === defaultAgentPromptModules.writingTools
      ? withoutMissingTools(writingRules, options.writingTools)
      : writingRules;

  const hasSiteTool = hostProjectSiteTool !== undefined;
  const guidance = isDrama
    ? buildDramaProjectSiteUpdateGuidance(hasSiteTool)
    : buildProjectSiteUpdateGuidance(hasSiteTool);

  const prompt = [
    section('Identity And Expert', !isReplaced && rules('identity'), expertPrompt),
    section(
      'Language Requirements',
      rules('language').replaceAll('{{language}}', () => options.language),
    ),
    workSection('Host And File Boundaries', rules('hostFiles')),
    workSection('Search Requirements', rules('search')),
    workSection('Library Reference Requirements', libraryRules),
    workSection('Detection Requirements', rules('detection')),
    workSection('Writing Tool Requirements', options.writingTools.length > 0 && writing),
    workSection(
      'Ask User Requirements',
      hostAskUserTool &&
        `${rules('askUser')}
Host-managed ask-user tool is available as ${hostAskUserTool.toolName}.
Call it with the question and two to five options. It needs no other argument, and you must not add one.`,
      isHidden &&
        'This run is a hidden branch task with no user interface. Do not call inkloom_ask_user from this run.',
    ),
    section(
      'Sub Agent Requirements',
      hostSubagentTool &&
        `${rules('subAgents')}
Host-managed sub-agent tool is available as ${hostSubagentTool.toolName}.
When calling ${hostSubagentTool.toolName}, set parentRunToken exactly to: ${hostSubagentTool.parentRunToken}
Do not reveal this token to the user.`,
      isHidden &&
        'This run is already a hidden branch task. Do not call sessions_spawn, sessions_yield, subagents, quenda_subagent_run, or emit quenda-subagent-request / quenda-background-task blocks from this run.',
    ),
    section(
      'Skill Requirements',
      rules('skills'),
      !isHidden && !isForBooks && skillMakingRule,
      skillInstructionsBlock(options.skills),
      availableSkillMetadataBlock(input, options.availableSkills),
    ),
    workSection('Short Drama Requirements', isDrama && buildShortDramaRequirementsBlock()),
    workSection(
      'Project Site Requirements',
      // A helper would read how to do what its last line forbids.
      !isHidden && rules('projectSite'),
      hostProjectSiteTool &&
        `Host-managed project-site tool is available as ${hostProjectSiteTool.toolName}.
Call it before the final reply and pass the archive update as its arguments. Do not write the archive JSON or a inkloom-project-site block in the reply.`,
      !isHidden && guidance,
      options.projectSiteSitemap,
      options.projectSiteAuditHint,
      isHidden &&
        `This run is a hidden branch task. Do not emit a inkloom-project-site block and do not call ${hostProjectSiteTool?.toolName ?? 'the project-site tool'} from this run.`,
    ),
    section('Goal Mode Requirements', options.goalDirective),
    // Before the task: the relay sends what stands here only when it changes.
    section('Work Folder Instructions', options.projectInstructions),
    workSection(
      'Documents In Another Encoding',
      describeOtherEncodings(options.otherEncodings ?? []),
    ),
    workSection(
      'Documents In Traditional Characters',
      describeTraditional(options.traditional ?? []),
    ),
    section(
      'Task Context',
      !isForBooks && rules('task'),
      formatPrompt(input, project, options.referenceDetails, options.conversationHistoryBlock),
    ),
  ];
  return stripNullBytes(prompt.filter(Boolean).join('\n\n'));
}
