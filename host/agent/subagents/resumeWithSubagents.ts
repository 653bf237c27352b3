import { truncateLog } from '../../redaction';
import { resolveSkillInstructions } from '../../skills/resolveSkills';
import { collectSkills } from '../../skills/skillSources';
import { planBackgroundBranchTasks } from '../branches/branchTask';
import { appendBackgroundBranchSummary } from '../branches/branchTexts';
import { type BackgroundBranchResult, runBackgroundBranchTasks } from '../branches/runBranches';
import { keepGoalRoundBlock } from '../goals/goalRound';
import type { AgentRun } from '../run/agentRun';
import type { TurnResult } from '../run/agentTurn';

const MOST_RESUMES = 24;
const LONGEST_RESULT = 6000;

interface Resume {
  readonly originalInstruction: string;
  readonly mainContent: string;
  readonly results: readonly BackgroundBranchResult[];
  readonly resumeIndex: number;
}

/** Asks the agent for its final reply, now that its helpers have answered. */
export function buildHostManagedSubagentResumePrompt({
  originalInstruction,
  mainContent,
  results,
  resumeIndex,
}: Resume): string {
  const found = results.map(({ task, resultPath, content }, index) =>
    [
      `### 子 Agent ${index + 1}: ${task.title}`,
      `Result JSON: ${resultPath}`,
      truncateLog(content, LONGEST_RESULT),
    ].join('\n'),
  );
  return [
    '宿主已完成一个或多个隐藏子 Agent 任务，并把结构化结果回灌给你。',
    '',
    '请基于原始用户任务和子 Agent 结果继续完成最终回复。不要提及内部 result.json 路径，除非用户要求排查内部机制。',
    '如果子 Agent 结果已经足够，请直接给出最终面向用户的回答。',
    '用户只会看到这次的最终回复：之前已经写给用户的正文要完整保留在其中，不要只说检查结果。',
    '如果仍必须继续执行新的独立子任务，只能再输出一个 quenda-subagent-request 块；否则不要输出任何结构化请求块。',
    '',
    '原始用户任务：',
    originalInstruction,
    '',
    '主会话在请求子 Agent 前已经生成的可见内容：',
    mainContent.trim() || '（无）',
    '',
    '子 Agent 结果：',
    found.join('\n\n') || '（无可用结果）',
    '',
    `这是宿主托管子 Agent 自动续跑第 ${resumeIndex} 轮。`,
  ].join('\n');
}

async function planFor(run: AgentRun, mainContent: string, allowImplicitHostFallback: boolean) {
  const { input, events } = run;
  const readSkills = async () =>
    resolveSkillInstructions(input.skillNames, await collectSkills(run.project));
  return planBackgroundBranchTasks({
    input,
    mainContent,
    events,
    readSkills,
    allowImplicitHostFallback,
  });
}

/** As long as a reply asks for helpers, they do their jobs and the agent goes on with the results. */
export async function resumeWithSubagents(
  run: AgentRun,
  first: TurnResult,
  takeTurn: (instruction: string) => Promise<TurnResult>,
): Promise<TurnResult> {
  if (!run.startBranch) return first;
  let turn = first;
  for (let count = 0; count < MOST_RESUMES; count++) {
    const { tasks, visibleContent } = await planFor(run, turn.content, count === 0);
    const asked = tasks.filter(({ resumeParent }) => resumeParent);
    // Side branches begin once the reply is complete: what asks for them stays in it until then.
    if (asked.length === 0) return turn;
    turn = { ...turn, content: visibleContent };
    const results = await runBackgroundBranchTasks(run, {
      tasks: asked,
      mainContent: visibleContent,
    });
    if (results.length === 0) return turn;
    await run.record({
      type: 'tool',
      name: 'host-subagent.resume',
      inputSummary: `resumeDepth=${count + 1}`,
      outputSummary: '已将宿主托管子 Agent 结果回灌给主 Codex Agent，继续生成最终回复。',
    });
    const next = await takeTurn(
      buildHostManagedSubagentResumePrompt({
        originalInstruction: run.input.instruction,
        mainContent: visibleContent,
        results,
        resumeIndex: count + 1,
      }),
    );
    // Asked for no more blocks, the agent leaves out what its round was to the goal.
    turn = { ...next, content: keepGoalRoundBlock(next.content, visibleContent) };
  }
  return turn;
}

/** Side branches that a finished reply asks for only add what they find below it. */
export async function appendSideBranches(run: AgentRun, reply: TurnResult): Promise<TurnResult> {
  if (!run.startBranch) return reply;
  const { tasks, visibleContent } = await planFor(run, reply.content, false);
  const late = tasks.filter(({ resumeParent }) => resumeParent);
  if (late.length > 0) {
    const message = `检测到 ${late.length} 个宿主托管子 Agent 请求，但当前阶段不会继续执行；已从可见回复中移除内部请求块。`;
    await run.record({ type: 'warning', message });
  }
  const results = await runBackgroundBranchTasks(run, {
    tasks: tasks.filter(({ resumeParent }) => !resumeParent),
    mainContent: visibleContent,
  });
  return { ...reply, content: appendBackgroundBranchSummary(visibleContent, results) };
}
