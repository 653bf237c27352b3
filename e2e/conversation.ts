import type { ModelStep } from '../service/testModel';
import type { ProjectRecord } from '../shared/records/project';
import { until, type Workbench } from './workbench';

/** Says what the test model does when a message holds the given words. */
export async function teachModel(
  { page }: Workbench,
  when: string,
  steps: readonly ModelStep[],
): Promise<void> {
  const service = await page.evaluate(() => window.quenda?.siteBaseUrl);
  const response = await fetch(`${service}/__control/script`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ when, steps }),
  });
  if (!response.ok) throw new Error(`The model learnt nothing: ${response.status}`);
}

/** The model hears of a command once it has ended, or after half a minute. */
export const runCommand = (cmd: string) => ({
  name: 'exec_command',
  arguments: { cmd, yield_time_ms: 30_000 },
});

/** What a model does that waits for a command until somebody stops it. */
export const waitFor = (cmd: string): readonly ModelStep[] => [
  { tools: [runCommand(cmd)] },
  { text: '还没好。', delayMs: 600_000 },
];

/** A new conversation in a new work. */
export async function openConversation(workbench: Workbench, name: string) {
  const [project, conversationId] = await workbench.page.evaluate(async (workName) => {
    const quenda = window.quenda as NonNullable<typeof window.quenda>;
    const created = await quenda.createProject({ name: workName });
    return [created, (await quenda.createConversation(created.id, {})).id] as const;
  }, name);
  return conversationIn(workbench, project, conversationId);
}

/** A conversation with the queue and the runs behind it, reached as the pages reach them. */
export function conversationIn(
  workbench: Workbench,
  project: ProjectRecord,
  conversationId: string,
) {
  const { page } = workbench;
  const place = { projectId: project.id, conversationId };
  const messages = () =>
    page.evaluate(
      ({ projectId, conversationId: id }) => window.quenda?.readConversation(projectId, id) ?? [],
      place,
    );
  return {
    project,
    conversationId,
    /** Queues a message and answers its id. */
    queue: (instruction: string) =>
      page.evaluate(
        async (message) => {
          const clientRunId = crypto.randomUUID();
          const input = {
            ...message,
            clientRunId,
            imageGenerationEnabled: false,
            language: 'zh-CN',
            skillNames: [],
            references: [],
            outputKind: 'assistant-response',
          };
          await window.quenda?.conversationQueueCommand({ type: 'enqueue', input });
          return clientRunId;
        },
        { ...place, instruction },
      ),
    /** Answers the reply, or what went wrong. */
    run: async (id: string) => {
      const answer = await page.evaluate(
        (messageId) =>
          window.quenda?.runQueuedMessage(messageId).then(
            ({ content }) => content,
            (error: Error) => error.message,
          ),
        id,
      );
      if (!answer?.includes('消息已被处理')) return answer;
      // On a busy machine the pages may hear of the work in time, and start its message themselves.
      const isThere = async (status?: string) =>
        (await readQueue(workbench)).messages.some(
          (message) => message.id === id && message.status === (status ?? message.status),
        );
      await until('the end of the run', async () => !(await isThere('running')));
      return (await isThere()) ? answer : (await messages()).at(-1)?.content;
    },
    stop: (id: string) => page.evaluate((runId) => window.quenda?.cancelAgentRun(runId), id),
    /** Settles the interrupted message, if there is one, and lets the conversation go on. */
    resume: (interrupted?: { readonly type: 'retry' | 'remove'; readonly id: string }) =>
      page.evaluate(
        async ([conversation, command]) => {
          if (command) await window.quenda?.conversationQueueCommand(command);
          await window.quenda?.conversationQueueCommand({ type: 'resume', ...conversation });
        },
        [place, interrupted] as const,
      ),
    messages,
  };
}

export const readQueue = ({ page }: Workbench) =>
  page.evaluate(async () => {
    const queue = await window.quenda?.conversationQueueCommand({ type: 'list' });
    return {
      messages: queue?.messages ?? [],
      reasons: Object.values(queue?.paused ?? {}),
    };
  });
