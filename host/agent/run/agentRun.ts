import type { ProjectRecord } from '../../../shared/records/project';
import type { AgentRunInput, RunArtifact } from '../../../shared/records/run';
import type { RunEvent, RunStreamEvent, Untimed } from '../../../shared/records/runEvent';
import type { Listener } from '../../channels';
import { publishRunEvent, sendAgentRunEvent } from '../../projects/runRecords';
import type { OpenSkillDraft } from '../../skills/own/skillDrafts';
import { noteStep } from '../../workspace/runWindows';
import type { ActiveAgentRun } from '../activeRuns';
import { collectParentWrittenProjectPaths } from './changeAttribution';

/** A run that works for another one, in a conversation that its author never sees. */
export interface BranchOptions {
  readonly title: string;
  readonly purpose: string;
  readonly parentRunId: string;
  readonly parentConversationId: string;
}

type NamedBranch = Pick<BranchOptions, 'title' | 'purpose'>;

/** One run, with all that its steps share. */
export interface AgentRun {
  readonly id: string;
  readonly project: ProjectRecord;
  readonly conversationId: string;
  readonly input: AgentRunInput;
  /** When the author sent the message; null for a rule or a helper, whose work nobody watches begin. */
  readonly sentAt: string | null;
  /** Whether what the author has sent since waits for the end of this run. */
  readonly isAwaited?: () => Promise<boolean>;
  readonly active: ActiveAgentRun;
  readonly branch?: BranchOptions;
  /** The skill that its conversation is writing. */
  readonly skillDraft?: OpenSkillDraft;
  /** Lets another run work for this one; a branch has no branches of its own. */
  readonly startBranch?: (input: AgentRunInput, branch: NamedBranch) => Promise<RunArtifact>;
  /** Everything recorded so far, in order. */
  readonly events: readonly RunEvent[];
  record(event: Untimed<RunEvent>): Promise<void>;
  /** Tells the page alone. */
  push(event: Untimed<RunStreamEvent>): void;
}

/** The files of a branch are reviewed and undone with those of the run that it works for. */
export const rootRunOf = ({ id, branch }: Pick<AgentRun, 'id' | 'branch'>): string =>
  branch?.parentRunId ?? id;

/** Whether the agent has said or done anything since this event of its run. */
export const hasWorkedSince = ({ events }: Pick<AgentRun, 'events'>, begin: number): boolean =>
  events.slice(begin).some(({ type }) => type === 'model-trace');

export function createAgentRun(
  facts: Omit<AgentRun, 'id' | 'events' | 'record' | 'push'>,
  page: Listener | undefined,
): AgentRun {
  const { project, active, branch } = facts;
  const id = active.runId;
  const events: RunEvent[] = [];
  const now = () => new Date().toISOString();
  return {
    ...facts,
    id,
    events,
    record: (untimed) => {
      const event = { ...untimed, at: now() } as RunEvent;
      noteStep(rootRunOf({ id, branch }), collectParentWrittenProjectPaths([event], project));
      return publishRunEvent(project, id, events, page, event);
    },
    push: (event) => sendAgentRunEvent(page, id, { ...event, at: now() } as RunStreamEvent),
  };
}
