import type { AgentRunInput } from '../../../shared/records/run';
import { parseCloudId } from '../../cloud/cloudIds';
import type { CloudRun } from '../../cloud/cloudRecords';
import { useWorkspaceStore } from '../workspaceStore';

/** By conversation, the message that went back into the composer since nobody knew of its arrival. */
const lost = new Map<string, { readonly runId: string; readonly text: string }>();

export function noteLostMessage(
  key: string,
  { clientRunId: runId = '', instruction: text }: AgentRunInput,
): void {
  lost.set(key, { runId, text });
}

/** Sent again, a message is still the same one: the service does it once. */
export function lostRunId(key: string, text: string): string | undefined {
  const message = lost.get(key);
  return message?.text === text ? message.runId : undefined;
}

export const forgetLostMessage = (key: string): boolean => lost.delete(key);

/** It had arrived after all, and need not be sent again. */
export function takeFoundMessage(key: string, runs: readonly CloudRun[]): void {
  const message = lost.get(key);
  if (!message || !runs.some((run) => run.key === parseCloudId(message.runId).id)) return;
  lost.delete(key);
  const { instruction, setInstruction } = useWorkspaceStore.getState();
  if (instruction.trim() === message.text) setInstruction('');
}
