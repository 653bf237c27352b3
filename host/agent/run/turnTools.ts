import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { isRecord } from '../../../shared/jsonValues';
import { normalizeRelativeProjectPathForComparison } from '../../../shared/paths';
import type { DesktopAiAccess } from '../../../shared/records/aiAccess';
import type { AgentRunInput } from '../../../shared/records/run';
import { isBookContainer } from '../../projects/stateRoots';
import { stepsAtWork } from '../../workspace/runWindows';
import { textsWrittenSince } from '../../workspace/unseenTexts';
import { changeSteps } from '../../workspace/whoWrote';
import { startAskUserToolBroker } from '../brokers/askUserBroker';
import { brokerFolder } from '../brokers/brokerFolder';
import { brokerCall } from '../brokers/fileQueue';
import { openGoal } from '../goals/goalService';
import { buildPlanningDirective } from '../goals/goalTexts';
import { startHostManagedSubagentToolBroker } from '../subagents/subagentBroker';
import { createBusinessCodexTools } from '../tools/codexBusinessTools';
import { startCodexTools } from '../tools/codexTools';
import { readProjectSite, updateProjectSite } from '../tools/siteTools';
import { type AgentRun, rootRunOf } from './agentRun';
import { isHiddenBranch } from './runInput';

const READ_AGAIN =
  'Others have changed these files while the question waited. Read one again before you use, change or continue it, and keep what they wrote.';

interface TurnToolsInput {
  readonly input: AgentRunInput;
  readonly access: DesktopAiAccess & { readonly baseUrl: string };
  /** False on a model of the author's own. */
  readonly isManaged: boolean;
  readonly signal: AbortSignal;
}

/**
 * A question may wait for hours, and its author looks into the documents before answering. The agent would go
 * on with them as it has read them.
 */
async function withTextsOfMeantime(projectId: string, answer: Promise<unknown>): Promise<unknown> {
  const asked = new Date().toISOString();
  const outcome = await answer;
  const changed = await textsWrittenSince(projectId, asked).catch(() => []);
  if (changed.length === 0 || !isRecord(outcome)) return outcome;
  return { ...outcome, changedMeanwhile: changed, note: READ_AGAIN };
}

/** Everything that the agent can ask of the workbench and its author during one turn. */
export async function openTurnTools(
  run: AgentRun,
  { input, access, isManaged, signal }: TurnToolsInput,
) {
  const projectId = run.project.id;
  const brokerRoot = join(brokerFolder(run.id), 'ask');
  const caller = { runId: run.id, parentRunToken: randomUUID() };
  const subagentRoot = join(brokerFolder(run.id), 'subagent');
  const hasAuthor = !isHiddenBranch(input) && !isBookContainer(run.project);
  const tools = createBusinessCodexTools({
    access,
    input,
    project: run.project,
    signal,
    managedTools: isManaged,
    ...(!isHiddenBranch(input) && {
      subagent: (args) => brokerCall(subagentRoot, caller, args, signal),
    }),
    ...(hasAuthor && {
      ask: (args) => withTextsOfMeantime(projectId, brokerCall(brokerRoot, caller, args, signal)),
      site: (args) => updateProjectSite(projectId, run.id, args),
      siteRead: (args) => readProjectSite(projectId, args),
      goal: async ({ objective }) => {
        const goal = await openGoal(projectId, run.conversationId, objective);
        return {
          ...goal,
          ...(goal.status === 'planning' && { next: buildPlanningDirective(goal) }),
        };
      },
    }),
    onImages: async (files) => {
      const root = rootRunOf(run);
      const paths = files.map(({ path }) => normalizeRelativeProjectPathForComparison(path));
      stepsAtWork(root)?.set(run.id, new Set(paths));
      await changeSteps(run.project, root, (steps) => steps.delete(run.id)).catch(() => {});
      await run.record({ type: 'generated-image', files });
    },
  });
  const endpoint = await startCodexTools(tools, signal);
  const questions = hasAuthor
    ? startAskUserToolBroker({ brokerRoot, runId: run.id, recordParentEvent: run.record })
    : undefined;
  run.active.questions = questions;
  const { parentRunToken } = caller;
  const subagents =
    run.startBranch && startHostManagedSubagentToolBroker(run, subagentRoot, parentRunToken);
  return {
    parentRunToken,
    names: tools.map(({ name }) => name),
    endpoint,
    close: async () => {
      run.active.questions = undefined;
      await Promise.all([questions?.stop(), subagents?.stop()]);
      await endpoint.stop();
    },
  };
}
