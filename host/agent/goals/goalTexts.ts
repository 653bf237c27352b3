import { type GoalRecord, goalStatusLabel } from './goalRecord';
import { type GoalRoundBlock, writeGoalRoundBlock } from './goalRound';

const ENTRY_MARKER =
  '消息开头的 `/goal` 是宿主的入口标记，是全局能力，不是 Skill：不要把它当成 Skill 处理，也不要回答当前专家模式不允许使用它。';

const roundEnd = (example: GoalRoundBlock) => `每轮回复的最后必须带一个轮末标记，格式如下：

${writeGoalRoundBlock(example)}`;

/** While the goal is being settled with its author, who may just have answered what the agent has written of it. */
export const buildPlanningDirective = (
  goal: GoalRecord,
  isAnswer = false,
): string => `## 目标模式（规划阶段）

当前目标状态：${goalStatusLabel(goal.status)}
用户原始目标：
${goal.objective_raw}

${ENTRY_MARKER}
规划由用户的消息推动，宿主不会自动开始下一轮。

规划阶段的职责：

1. 用多轮提问把完成条件问清楚。每个问题给 2 到 4 个选项，其中一个标明推荐，并允许用户自由回答；每轮最多 3 个问题。必须通过宿主的提问工具以选项卡片提出，不要在正文里列成普通清单。
2. 每得到一批结论，就写入 \`${goal.spec_path}\`，并写明这样理解的理由。已经回答过的问题不要再问。
3. 任何含糊的地方都要问，不要自行补全。
4. 规格书必须有「验收标准」一节，分为客观部分和主观部分。客观部分是可以检查的条件，例如数字、路径、数量、文件是否存在、命令退出码；凡是脚本能检查的，同一轮写好 \`${goal.verifier_path}\`。主观部分写在规格书里。
5. \`${goal.verifier_path}\` 只能使用脚本运行时自带的标准库，不联网，不访问项目文件夹以外的路径，不使用任何凭证；它在项目文件夹里运行，只输出一行 JSON，包含 \`done\` 和 \`stop\`（true 或 false）、\`metrics\`（对象）、\`reason\`（文本），退出码为 0。写章节或短剧剧集的目标，\`metrics\` 里都用 \`chapters\` 表示已完成的章数或集数，用 \`total\` 表示总数。
6. 还有问题要问时，轮末标记为 \`ask\`；规格书和验收脚本都准备好后，标记为 \`spec\`。
7. 规格书已经写好、用户让你开始时，不要写正文：${
  isAnswer
    ? `他顺带要改的先写进规格书；再核对规格书和验收脚本是否一致（用户可能亲手改过规格书），不一致就改好脚本；轮末标记为 \`agree\`，宿主随即开始执行。`
    : `请他点「开始执行」，轮末标记为 \`spec\`。`
}
8. 用户说的是别的事，就照做，不追问目标；轮末仍按第 6 条标记。

${roundEnd({ action: 'ask', reason: '还有完成条件没有确认' })}

规划阶段的 action 只能是 \`ask\`${isAnswer ? '、`agree`' : ''} 或 \`spec\`。不要自报完成，不要问「要不要继续」。`;

/** While the agent works on a goal that stands fast. */
export const buildExecutingDirective = (goal: GoalRecord): string => `## 目标模式（执行阶段）

目标已经冻结，宿主会自动一轮接一轮地继续。
${ENTRY_MARKER}

执行阶段的职责：

1. 直接推进目标，不要向用户提问；确实需要用户拍板时，轮末标记为 \`confirm\`。
2. 是否完成由冻结的验收脚本 \`${goal.verifier_path}\` 判定，不要自报完成，也不要问要不要继续。
3. 不要修改 \`${goal.verifier_path}\`：哈希一变，宿主就不再执行它，并把本轮记为空转。

已确认的目标要点（以此为准，不是用户原话）：
${goal.objective_confirmed || goal.objective_raw}

${roundEnd({ action: 'advance', reason: '本轮完成了什么' })}

执行阶段的 action 只能是以下四种：
- \`advance\`：本轮有进展。
- \`respond\`：本轮在回答用户的问题，没有推进目标；停下等待。
- \`pause\`：没有进展，卡住了；reason 说明卡在哪里。
- \`confirm\`：本轮产出需要用户拍板。觉得已经全部做完时不用它：标记 \`advance\`，由验收脚本判定。`;

/** Beside an answer to the question whether the goal is reached. */
export const ACCEPTANCE = `## 验收脚本已判定完成，用户这条消息在答复它

用户只是认可、没有要改的时，什么都不用做：回一句话，轮末标记为 \`agree\`，目标随即结束。用户要改什么就照做。`;

/** Beside whatever else is said once a goal has stopped: its author may mean it, in words that no rule knows. */
export const buildStoppedNote = ({
  spec_path,
  verifier_path,
}: GoalRecord): string => `## 这个对话里有一个停下的目标

它的规格书是 \`${spec_path}\`，验收脚本是 \`${verifier_path}\`；用户改了目标本身时，两个一起改。用户这条消息是让它接着做，或在回答它卡住的地方时，不要动笔：回一句话，最后带上这个标记，宿主随即一轮接一轮地继续：

${writeGoalRoundBlock({ action: 'agree', reason: '用户让目标继续' })}

用户说的是别的事，就照做，标记为 \`respond\`。目标停下以后你们又做了别的事时，「继续」说的是那件事。`;

/** In a conversation beside that of a goal at work: a promise to stop would not reach it. */
export const buildElsewhereNote = (goal: GoalRecord): string => `## 另一个对话里有目标在执行

${goal.objective_raw}

它听不到这个对话。用户要它停下或改主意时，不要答应：告诉他目标还在写，请他到那个对话里说。`;

/** Where its author may want something else of a goal at work: the script would go on judging what they did before. */
export const buildWishNote = ({
  spec_path,
  verifier_path,
}: GoalRecord): string => `## 目标本身变了时

用户这条消息改了章数、字数或范围的，先写进 \`${spec_path}\`。要是用户改过规格书，或撤销过验收脚本的改动，两者可能对不上了。动笔前核对一遍，不一致就把 \`${verifier_path}\` 改到和规格书一致。只有这一轮可以改它，宿主会重新冻结。`;

/** Beside a message that was sent while the goal was at work: its author may be in bed by now. */
export const INTERJECTION = `## 用户在目标执行中发来了这条消息

回答或照做以后，同一轮里接着推进目标，只是答了一个问题也一样；只有用户要你停下时才停，轮末标记为 \`respond\`。
用户问了什么，答案要写在本轮最后的回复里：动手前说的话会收进步骤，用户看不到。`;

/** Beside a message to a goal that waits for its author. */
export const RESTING = `## 目标停着，在等用户

用户这条消息是在答复它等的事，或者让它接着做，就推进目标。否则（问一件事、只要改一处、道谢、说先停着）只答复或照做，轮末标记为 \`respond\`，目标继续停着。停下以后你们又做了别的事时，「继续」说的是那件事。`;

/** For the next round, where the author's word may have gone unheard. */
export const STILL_OPEN =
  '\n用户最后那条消息还没有着落。让你停下的：不要动笔，只回轮末标记 `respond`。要你做的：现在就做。';

export const RESTORED = '宿主已把脚本恢复成确认时的样子。';

/** Asks for the mark alone, where the goal hangs on it. */
export const buildMarkQuestion = (
  goal: GoalRecord | null,
  note?: string,
): string => `[宿主提醒，本轮不是用户发言]
你刚才的回复没有带轮末标记。不要动笔，也不要再说一遍，只回上文规则里的那个标记。${
  goal?.status === 'executing'
    ? `用户要目标停着，才用 \`respond\`；目标该接着推进，就用 \`advance\`${note === ACCEPTANCE ? '；用户认可目标已经完成，就用 `agree`' : ''}。`
    : '用户让目标开始或接着做，就用 `agree`。'
}`;

export const buildUnusableNote = (reason: string): string => `[宿主提醒，本轮不是用户发言]
目标还不能开始：${reason}
直接修好规格书和验收脚本，不要写正文。`;

export const DONE_BEFORE = '还没有动笔，验收脚本就判定完成。';

/** An agent may say that it has written the files of a goal, and have left those of the one before it. */
export const LEFT_BEHIND = '规格书或验收脚本在这个目标建立以前就写好了，说的可能还是以前的目标。';

/** A new goal that its author wants beside one at work: that goes on. */
export const buildNoSecondGoalNote = (reason: string): string => `## 用户的新目标没有建立

${reason}

把原因告诉用户，同一轮里接着推进现在的目标。`;

/** Why the author's word has not moved the goal. */
export const buildRefusalNote = (
  reason: string,
  isAnswer = false,
): string => `## 用户的 \`/goal\` 没有生效

${reason}

本轮不要执行目标。先把原因告诉用户；如果问题在规格书或验收脚本，直接修好，${
  isAnswer ? '轮末标记为 `agree`，宿主随即开始执行' : '再请用户确认一次'
}。`;

/**
 * What stands in the place of the author's message in each round that the host begins. What the goal is
 * stands in the directive beside it: here it would make the thread longer with every round.
 */
export const buildGoalContinuationInstruction = (
  goal: GoalRecord,
  verdict: string,
  mayAdapt: boolean,
): string => `[目标模式 · 宿主自动续跑，本轮不是用户发言]
继续推进当前目标，直到验收脚本判定完成。${verdict && `\n上一轮结束后的验收结果：${verdict}`}

目标要点以上文「目标模式（执行阶段）」里已确认的为准。

要求：
- 直接动手，不要提问。
- 不要自报完成。
- ${mayAdapt ? `先看 \`${goal.verifier_path}\` 和规格书是否一致，不一致就先改它` : `不要修改 \`${goal.verifier_path}\``}。
- 回复最后带上轮末标记（advance、respond、pause 或 confirm）。`;
