import { dirname } from 'node:path';
import { inOneLine } from '../../../shared/paths';
import type { ConversationMessage } from '../../../shared/records/conversation';
import type { ProjectRecord } from '../../../shared/records/project';
import type { AgentRunInput } from '../../../shared/records/run';
import type { RunEvent } from '../../../shared/records/runEvent';
import type { AppConfig } from '../../../shared/records/shell';
import { readFollowedDomain } from '../../projects/archive/archive';
import { buildArchiveAuditHint } from '../../projects/archive/auditHint';
import { projectSiteSitemapText } from '../../projects/archive/sitemap';
import { conversationMessagesPath, readConversation } from '../../projects/conversations';
import { isBookContainer } from '../../projects/stateRoots';
import { skillDraftContext } from '../../skills/own/skillDrafts';
import {
  listInstalledSkillNames,
  resolveSkillInstructions,
  resolveSkillMetadata,
  type SkillMetadata,
} from '../../skills/resolveSkills';
import { collectSkills } from '../../skills/skillSources';
import { followEarlierWords } from '../../workspace/earlierWords';
import { listRewrittenTexts, listUnseenTexts } from '../../workspace/unseenTexts';
import { readCodexInstructions, readProjectInstructions } from '../codex/instructions';
import {
  conversationHistoryBlock,
  messagesSinceGoodReply,
  type Recollection,
  recollect,
} from '../prompts/history';
import { buildOpenClawPrompt } from '../prompts/openClawPrompt';
import { readReferenceSummaries } from '../prompts/references';
import { optionalSkillNamesForExpertScope, withSkillScope } from '../prompts/skillScope';
import { type AgentRun, hasWorkedSince } from './agentRun';
import { isHiddenBranch } from './runInput';

const HISTORY_CHARS = 16_000;
/** The author may want a chapter that broke off to go on from its last word. */
const MISSED_MESSAGE_CHARS = 12_000;

interface TurnFacts {
  readonly appConfig: AppConfig;
  /** What the turn offers, by name. */
  readonly tools: readonly string[];
  /** What the agent's helpers are asked for with in this turn. */
  readonly parentRunToken: string;
  /** The agent goes on with a thread that holds texts of its own. */
  readonly isResumed: boolean;
  /** Such a thread holds all that was said as well, until it is shortened to a summary. */
  readonly knowsConversation: boolean;
  readonly recollection: Recollection;
  readonly goalDirective?: string;
}

async function readSkills({ allowedSkillNames, skillNames }: AgentRunInput, run: AgentRun) {
  const installed = await collectSkills(run.project);
  const optional = optionalSkillNamesForExpertScope(
    allowedSkillNames,
    skillNames,
    listInstalledSkillNames(installed),
  );
  const [skills, availableSkills] = await Promise.all([
    resolveSkillInstructions(skillNames, installed),
    resolveSkillMetadata(optional, installed),
  ]);
  // A skill has several names: one that stands in the prompt already need not be opened.
  const isNamed = ({ path }: SkillMetadata) => skills.some((named) => named.path === dirname(path));
  return { skills, availableSkills: availableSkills.filter((skill) => !isNamed(skill)) };
}

const withDraft = (input: AgentRunInput, { skillDraft }: AgentRun): AgentRunInput =>
  skillDraft
    ? { ...input, instruction: `${input.instruction}\n\n${skillDraftContext(skillDraft)}` }
    : input;

/** An author may go over each chapter by hand, and every message comes with the list. */
const MOST_REWRITTEN = 10;

/**
 * The agent has its texts in its thread, or is told what was said of them: it would write over what the author
 * has made of them since, and bring back what was taken back. The time tells it whether it has read a file again
 * in between.
 */
async function tellRewrittenFiles(
  run: AgentRun,
  messages: readonly ConversationMessage[],
  isResumed: boolean,
): Promise<string> {
  const own = run.active.changes;
  // What a later step would find is the work of those before it.
  if (!own && hasWorkedSince(run, 0)) return '';
  const at = new Date().toISOString();
  const now: RunEvent[] = own ? [...run.events, { type: 'file-change', changes: own, at }] : [];
  const runs = [...messages.map(({ events = [] }) => events), now];
  const rewritten = isResumed
    ? await listUnseenTexts(run.project, runs, messages[0]?.createdAt ?? at)
    : await listRewrittenTexts(run.project, runs);
  if (rewritten.length === 0) return '';
  // Whoever writes on looks into none of the others, and would take a chapter that is gone for written.
  const named = [
    ...rewritten.filter(({ since }) => since).slice(0, MOST_REWRITTEN),
    ...rewritten.filter(({ since }) => !since).slice(0, MOST_REWRITTEN),
  ];
  const lines = named.map(({ path, since, isTakenBack }) => {
    const time = since?.toLocaleString('sv-SE') ?? 'moved or deleted';
    return `- ${inOneLine(path)} (${time}${isTakenBack ? ', your last change taken back' : ''})`;
  });
  // Once it has heard that, it would look through the archive again with each message.
  const heardAt = messages.at(-2 - messagesSinceGoodReply(messages).length)?.createdAt ?? '';
  const takenBack = rewritten.filter(({ isTakenBack }) => isTakenBack);
  const isNews = takenBack.some(({ since }) => since && since.toISOString() > heardAt);
  const order = isNews ? ': put right in this turn what your archive updates still say of it' : '';
  const noLongerTrue =
    takenBack.length > 0
      ? ` Where a change was taken back, what you said of it no longer holds, such as a new name or another hero${order}.`
      : '';
  run.active.toldUnseen = named.map(({ path }) => path);
  await followEarlierWords(run.project, run.id, named, run.input.instruction);
  const others = rewritten.length - named.length;
  if (others > 0) lines.push(`- ${others} others: look first at whichever you want to change`);
  return `## Files that others have changed in the meantime
Read one again before you change or continue it, unless you have done so since the time behind it, and keep what they wrote. What you changed by a command yourself may be among them.${noLongerTrue}
${lines.join('\n')}

`;
}

/** Says as much of the work's archive as can be read. */
export async function readArchiveNotes(project: ProjectRecord) {
  const archive = readFollowedDomain(project).catch(() => null);
  const audit = archive.then((domain) => buildArchiveAuditHint(domain, project.folderPath));
  const [projectSiteSitemap, projectSiteAuditHint] = await Promise.all(
    [archive.then(projectSiteSitemapText), audit].map((text) => text.catch(() => '')),
  );
  return { projectSiteSitemap, projectSiteAuditHint };
}

/** Gathers what the agent has to know for this turn, and puts its prompt together. */
export async function writeTurnPrompt(
  run: AgentRun,
  message: AgentRunInput,
  {
    appConfig,
    tools,
    parentRunToken,
    isResumed,
    knowsConversation,
    recollection,
    goalDirective,
  }: TurnFacts,
): Promise<string> {
  const { project, conversationId } = run;
  const input = withSkillScope(message, project.scene);
  // What a helper changes counts for the run that it works for, and a container holds no work.
  const isForAuthor = !isHiddenBranch(input) && !isBookContainer(project);
  const archive = isForAuthor ? (run.active.archive ?? readArchiveNotes(project)) : undefined;
  run.active.archive = undefined;
  const [
    skills,
    referenceDetails,
    messages,
    archiveNotes,
    projectInstructions,
    authorInstructions,
  ] = await Promise.all([
    readSkills(input, run),
    readReferenceSummaries(input, project),
    readConversation(project.id, conversationId),
    archive,
    readProjectInstructions(project),
    readCodexInstructions(),
  ]);
  const history = recollect(messages, recollection);
  const rewritten = isForAuthor
    ? await tellRewrittenFiles(run, isResumed ? messages : history, isResumed)
    : '';
  const log = inOneLine(conversationMessagesPath(project, conversationId));
  const offered = (toolName: string) => (tools.includes(toolName) ? { toolName } : undefined);
  const prompt = buildOpenClawPrompt(withDraft(input, run), {
    ...skills,
    appConfig,
    project,
    language: input.language,
    referenceDetails,
    conversationHistoryBlock:
      rewritten +
      (knowsConversation
        ? conversationHistoryBlock(
            messagesSinceGoodReply(history),
            input.instruction,
            HISTORY_CHARS,
            MISSED_MESSAGE_CHARS,
            log,
          )
        : conversationHistoryBlock(history, input.instruction, HISTORY_CHARS, undefined, log)),
    writingTools: tools.filter((name) => name.startsWith('inkloom-')),
    hostSubagentTool: tools.includes('quenda_subagent_run')
      ? { toolName: 'quenda_subagent_run', parentRunToken }
      : undefined,
    hostAskUserTool: offered('inkloom_ask_user'),
    hostProjectSiteTool: offered('inkloom_project_site_update'),
    ...archiveNotes,
    goalDirective,
    projectInstructions,
    otherEncodings: run.active.files?.otherEncodings,
    traditional: run.active.files?.traditional,
  });
  return [prompt, authorInstructions].filter(Boolean).join('\n\n');
}
