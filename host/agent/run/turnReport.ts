import { isRecord, parseJson, rawTextOf } from '../../../shared/jsonValues';
import type { ModelTraceItem } from '../../../shared/records/runEvent';
import { trimmedLines } from '../../../shared/textLikeness';
import { keepRemoved } from '../../projects/keptForUndo';
import { isBookContainer } from '../../projects/stateRoots';
import type { ReasoningHooks } from '../../relay/localAiBridge';
import { stepsAtWork } from '../../workspace/runWindows';
import { snapshotFiles } from '../../workspace/snapshots';
import { changeSteps, unreadBy } from '../../workspace/whoWrote';
import type { ThreadEvent, ThreadItem } from '../codex/codexProgram';
import { textForAuthor } from '../textForAuthor';
import { type AgentRun, rootRunOf } from './agentRun';
import { dropMarks } from './dropMarks';
import { existingProjectReadPaths, onlyReads, reachOf, readCommandPaths } from './readPaths';
import { unwrapShellCommand } from './shellCommand';

type ItemOf<Type extends ThreadItem['type']> = Extract<ThreadItem, { readonly type: Type }>;
type ToolItem = ItemOf<'command_execution' | 'mcp_tool_call' | 'web_search'>;
type Phase = 'started' | 'updated' | 'completed';

const MAX_SUMMARY = 2000;
const MAX_OUTPUT = 4000;

/** The agent program also speaks of these in runs that go well. */
const MERE_NOTICE = /^(?:Heads up: Long threads|This session was recorded with model)/;

/** What a command begins so goes on writing once it is over itself. */
const GOES_ON = /\b(?:setsid|start-process|popen)\b/i;

const tail = (text: string) => text.slice(-MAX_OUTPUT);

function describeTool(item: ToolItem): { readonly name: string; readonly summary: string } {
  switch (item.type) {
    case 'command_execution':
      return { name: 'exec', summary: unwrapShellCommand(item.command) };
    case 'mcp_tool_call':
      return { name: item.tool, summary: JSON.stringify(item.arguments) ?? '' };
    case 'web_search':
      return { name: 'web_search', summary: JSON.stringify(item) };
  }
}

function outputOf(item: ToolItem): string {
  switch (item.type) {
    case 'command_execution':
      return tail(item.aggregated_output) || '（无输出）';
    case 'mcp_tool_call': {
      const { result, error } = item;
      const { content, structured_content: structured } = result ?? {};
      const told = content
        ? JSON.stringify(content)
        : (error?.message ?? (structured ? JSON.stringify(structured) : ''));
      return told.slice(0, MAX_OUTPUT) || '（无返回）';
    }
    case 'web_search':
      return JSON.stringify(item).slice(0, MAX_SUMMARY);
  }
}

/** A command that still runs has no exit code yet. */
const hasFailed = (item: ToolItem) =>
  ('status' in item && item.status === 'failed') ||
  (item.type === 'command_execution' && Boolean(item.exit_code));

/**
 * Tells the events of one agent turn as the author's run tells them. `mark` keeps the ids of this
 * turn apart: the agent program numbers its items anew in every turn.
 */
export function createTurnReport(run: AgentRun, mark: string) {
  const texts = new Map<string, string>();
  /** The same as far as the author was told of it. */
  const told = new Map<string, string>();
  /** The answers that the relay has heard, before the agent program tells them whole. */
  const heard = new Set<string>();
  /** Nobody asks what a helper knows of the files, nor an agent that takes a book apart. */
  const isForAuthor = !run.branch && !isBookContainer(run.project);
  /** What the agent has not yet been shown of texts, by their digests: a long one is read in pieces. */
  const unshown = new Map<string, readonly string[]>();
  let sequence = 0;
  let refused = 0;
  let isThinkingLive = false;

  const trace = (id: string, fields: Omit<ModelTraceItem, 'id' | 'at'>) =>
    run.record({
      type: 'model-trace',
      items: [{ id, at: new Date().toISOString(), ...fields }],
    });
  const traceCall = (id: string, name: string, fields: Partial<ModelTraceItem>) =>
    trace(id, { kind: 'tool-call', title: name, toolName: name, toolCallId: id, ...fields });

  const { project } = run;
  const root = rootRunOf(run);
  /** The agent program may write while it waits for no answer. Helpers and new pictures tell of themselves. */
  const endStep = (step = mark) => changeSteps(project, root, (steps) => steps.delete(step));

  const thought = { title: '思考', reasoningSource: 'summary' } as const;

  const sayMore = (id: string, delta: string) =>
    run.push({ type: 'assistant-delta', messageId: id, sequence: ++sequence, delta });
  const thinkMore = (id: string, delta: string) =>
    run.push({ type: 'thinking-delta', itemId: id, sequence: ++sequence, delta, ...thought });
  const thinkAnew = (id: string, text: string) =>
    run.push({ type: 'thinking-snapshot', itemId: id, content: text, ...thought });

  /**
   * Which texts the agent was shown as a whole. It may have read those that it was told of in a way that nobody
   * recognises, and of a long answer it sees only the two ends.
   */
  async function noteWholeTexts(input: string, answer: string): Promise<void> {
    const call = parseJson(input);
    if (!isRecord(call)) return;
    const command = rawTextOf(call.cmd ?? call.command);
    if (!command) return;
    const { toldUnseen = [] } = run.active;
    const named = await existingProjectReadPaths(readCommandPaths(command), project.folderPath);
    const found = await snapshotFiles(project, [...new Set([...named, ...toldUnseen])]);
    // Many ask for a number before each line.
    const shown = new Set(
      trimmedLines(answer).flatMap((line) => [line, line.replace(/^\d+[\t:]/, '')]),
    );
    const unread = unreadBy(project.id, root);
    const whole = [...found].flatMap(([path, digest]) => {
      if (!digest?.text?.length) return [];
      const { hash, text } = digest;
      const all = trimmedLines(Buffer.from(text).toString()).filter(Boolean);
      const lines = unshown.get(hash) ?? all;
      // Of two texts that are shown at once, the last line of one and the first of the next may stand on one line.
      const isAtEdge = (line: string) =>
        (line === all.at(-1) && [...shown].some((one) => one.startsWith(line))) ||
        (line === all[0] && [...shown].some((one) => one.endsWith(line)));
      const rest = lines.filter((line) => !shown.has(line) && !isAtEdge(line));
      if (rest.length === 0) return { path, hash, text };
      unshown.set(hash, rest);
      if (rest.length < lines.length) unread?.onShown(path, rest);
      return [];
    });
    if (whole.length === 0) return;
    // On a full disk the agent goes on all the same.
    for (const { hash, text } of whole) await keepRemoved(project.id, hash, text).catch(() => {});
    const paths = whole.map(({ path }) => path);
    for (const path of paths) unread?.onRead(path);
    await run.record({ type: 'read', paths, hashes: whole.map(({ hash }) => hash) });
  }

  /** What a text has gained since it was last told; undefined when it begins differently now. */
  function gainOf(id: string, text: string): string | undefined {
    const before = told.get(id) ?? '';
    const now = textForAuthor(text);
    texts.set(id, text);
    told.set(id, now);
    return now.startsWith(before) ? now.slice(before.length) : undefined;
  }

  function tellAnswer(id: string, text: string) {
    const gain = gainOf(id, text);
    run.active.streamedAssistantText = text;
    const content = told.get(id) ?? '';
    if (gain === undefined) run.push({ type: 'assistant-snapshot', messageId: id, content });
    else if (gain) sayMore(id, gain);
    return content;
  }

  async function reportAnswer(item: ItemOf<'agent_message'>, phase: Phase) {
    const { text } = item;
    // An answer that was heard already keeps the id under which the page knows it.
    const id = [...heard].findLast((answer) => texts.get(answer) === text) ?? mark + item.id;
    const content = tellAnswer(id, text);
    if (phase === 'completed' && content.trim()) {
      await trace(id, { kind: 'text', title: '回复', text: content });
    }
  }

  async function reportThought(item: ItemOf<'reasoning'>, phase: Phase) {
    const { text } = item;
    const id = mark + item.id;
    const gain = gainOf(id, text);
    if (gain === undefined) thinkAnew(id, text);
    else if (gain) thinkMore(id, gain);
    if (phase === 'completed' && text.trim()) {
      await trace(id, { kind: 'thinking', text, ...thought });
    }
  }

  async function reportFileChange(item: ItemOf<'file_change'>, phase: Phase) {
    const isDone = phase === 'completed';
    const changes = item.changes.map(({ path, kind }) => ({ path, kind }));
    // What it adds, also in the place of another text, the agent knows as a whole.
    const added = changes.flatMap(({ path, kind }) => (isDone && kind === 'add' ? path : []));
    const found = await existingProjectReadPaths(added, project.folderPath);
    const texts = Array.from(await snapshotFiles(project, found), ([, text]) => text?.hash);
    await traceCall(mark + item.id, 'apply_patch', {
      title: '文件修改',
      status: !isDone ? 'pending' : item.status === 'failed' ? 'error' : 'success',
      input: JSON.stringify({ changes, texts }),
    });
  }

  async function reportTool(item: ToolItem, phase: Phase) {
    if (phase === 'updated') return;
    const isDone = phase === 'completed';
    const { name, summary } = describeTool(item);
    const isCommand = item.type === 'command_execution';
    // It may go on in the background while the model is asked again.
    if (isCommand && isDone) await endStep(mark + item.id);
    else if (isCommand && !onlyReads(summary)) {
      stepsAtWork(root)?.set(GOES_ON.test(summary) ? summary : mark + item.id, undefined);
    }
    await run.record({
      type: 'tool',
      name,
      inputSummary: summary.slice(0, MAX_SUMMARY),
      outputSummary: isDone ? (isCommand && tail(item.aggregated_output)) || '已完成' : '执行中',
    });
    if (isDone && isCommand && !hasFailed(item)) {
      const paths = await existingProjectReadPaths(readCommandPaths(summary), project.folderPath);
      if (paths.length > 0) await run.record({ type: 'read', paths });
    }
    await traceCall(mark + item.id, name, {
      status: !isDone ? 'pending' : hasFailed(item) ? 'error' : 'success',
      input: summary,
      ...(isDone && { output: outputOf(item) }),
    });
  }

  async function reportItem(item: ThreadItem, phase: Phase): Promise<void> {
    switch (item.type) {
      case 'reasoning':
        if (isThinkingLive) return;
        return reportThought(item, phase);
      case 'agent_message':
        return reportAnswer(item, phase);
      case 'file_change':
        return reportFileChange(item, phase);
      case 'todo_list':
        // The end of the turn tells it once more.
        if (phase === 'completed') return;
        return run.record({
          type: 'plan',
          steps: item.items.map(({ text, completed }) => `${completed ? '✓ ' : ''}${text}`),
        });
      case 'error':
        if (phase !== 'completed' || MERE_NOTICE.test(item.message)) return;
        return run.record({ type: 'error', message: item.message });
      case 'command_execution':
      case 'mcp_tool_call':
      case 'web_search':
        return reportTool(item, phase);
    }
  }

  /** The relay hears the model long before the agent program tells of it. */
  const hooks: ReasoningHooks = {
    onDelta: async (delta, id) => thinkMore(mark + id, delta),
    onDone: async (text, id) => {
      thinkAnew(mark + id, text);
      await trace(mark + id, { kind: 'thinking', text, ...thought });
    },
    onAnswer: async (text, answerId) => {
      heard.add(mark + answerId);
      tellAnswer(mark + answerId, text);
    },
    onAsked: () => endStep(),
    onCalls: async (calls) => {
      const said = calls.map((call) => call.input ?? parseJson(rawTextOf(call.arguments)));
      unreadBy(project.id, root)?.onCalls(JSON.stringify(said));
      const reach = reachOf(calls, project.folderPath);
      await changeSteps(project, root, (steps) => steps.set(mark, reach));
      await dropMarks(project, calls);
    },
    onAnswered: async ({ name, input, answer, isRefused }) => {
      if (!isRefused) {
        if (isForAuthor) await noteWholeTexts(input, answer);
        return;
      }
      // Not by the model's own id, which some give to every call.
      await traceCall(`${mark}refused-${++refused}`, name, {
        status: 'error',
        isRefused: true,
        input,
        output: answer.slice(0, MAX_OUTPUT),
      });
    },
  };

  return {
    /** Once the agent program has ended, none of its steps is at work. */
    end: () =>
      changeSteps(project, root, (steps) => {
        for (const step of steps.keys()) if (step.startsWith(mark)) steps.delete(step);
      }),
    /** `listen` answers whether the relay will call the hooks; the agent then tells thoughts twice. */
    followModel(listen: (hooks: ReasoningHooks) => boolean): void {
      isThinkingLive = listen(hooks);
      // Whoever asks a model has nothing to write before.
      if (!isThinkingLive) stepsAtWork(root)?.set(mark, undefined);
    },
    async onEvent(event: ThreadEvent): Promise<void> {
      switch (event.type) {
        case 'item.started':
          return reportItem(event.item, 'started');
        case 'item.updated':
          return reportItem(event.item, 'updated');
        case 'item.completed':
          return reportItem(event.item, 'completed');
      }
    },
  };
}
