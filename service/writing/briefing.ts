import { type JsonRecord, textsOf } from '../../shared/jsonValues';
import { inOneLine } from '../../shared/paths';
import { experts } from '../feeds/experts';
import { pursuedGoalOf } from './goals';
import { requestOf } from './questions';
import { type CloudConversation, type CloudWork, replyOf, type StoredRun } from './works';

const VOICE =
  '你是写作助手，在作者的作品里工作。作者要写要改的，先读需要的文件，再直接写进文件，最后用几句话说明改了什么。作者只是提问或想听意见时，只回答，不动文件。';
const GOAL_RULES =
  '作者交给你一个长期目标，要一轮轮推进到完成。每轮都直接写进文件，结束前用 report_goal 汇报进度；只有全部完成时才把 reached 设为 true，是否真的完成由作者确认。';
/** Whoever agrees to its end has not ended it. */
const PAUSED_GOAL =
  '作者有一个长期目标暂停着，现在不要推进。只有作者能决定：说「继续」会接着做，点输入框上方的「终止」才会结束。';

/** What was written for a message: neither its next round nor any later run holds the words. */
const writtenFor = ({ events }: StoredRun): string =>
  [
    ...new Set(
      events.flatMap(({ payload }) =>
        payload.operation === 'write_file' && payload.status === 'done'
          ? textsOf(payload.targets)
          : [],
      ),
    ),
  ]
    .map(inOneLine)
    .join('、');

/** A message, and what became of it: whoever is to write ten more chapters has to know which are written. */
function requestWith(stored: StoredRun, advice = ''): string {
  const written = writtenFor(stored);
  const request = requestOf(stored);
  return written ? `${request}\n\n（为此已经写过：${written}。${advice}）` : request;
}

/** Not every model takes a reply without words. */
const saidBy = (stored: StoredRun): string =>
  replyOf(stored) || stored.run.failure_message || '（没有留下回复。）';

/** What takes the place of the author's words when the next round of a goal begins. */
export const NEXT_ROUND = '继续推进当前目标，直接动手，不要提问。';

/**
 * Everything that the model is told before it begins with a run. What its service has refused once it
 * refuses in every later briefing too: that stands in a run without an answer.
 */
export function briefing(
  { revision, runs }: CloudWork,
  conversation: CloudConversation,
  stored: StoredRun,
  { isAnsweredOnly = false } = {},
): JsonRecord[] {
  const { run } = stored;
  const earlier = runs
    .filter((other) => other.run !== run && other.conversationId === conversation.id)
    .filter((other) => !isAnsweredOnly || other.run.status === 'succeeded')
    .flatMap((other) => [
      { role: 'user', content: requestWith(other) },
      { role: 'assistant', content: saidBy(other) },
    ]);
  const goal = pursuedGoalOf(conversation);
  const paused = conversation.goal?.status === 'paused' ? conversation.goal : undefined;
  const expert = experts.find(({ name }) => name === run.expert_name);
  const system = [
    VOICE,
    ...(expert ? [expert.systemPrompt] : []),
    ...(goal ? [`${GOAL_RULES}\n目标：${goal.objective}`] : []),
    ...(paused ? [`${PAUSED_GOAL}\n目标：${paused.objective}`] : []),
    `作品里的文件：\n${Object.keys(revision.files).map(inOneLine).join('\n')}`,
  ];
  const request = requestWith(stored, '先看看需要的，再接着做完，不要重复。');
  return [
    { role: 'system', content: system.join('\n\n') },
    ...earlier,
    { role: 'user', content: request },
  ];
}
