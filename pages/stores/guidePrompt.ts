import { useConversationStore } from './conversationStore';
import { sendPromptToComposer } from './sendPromptToComposer';
import { useWorkspaceStore } from './workspaceStore';

let lastGuided = '';
/** What stood in the composer before that. */
let beforeGuided = '';

/** Puts a ready prompt into the composer, and the expert that it is meant for beside it. */
export function takeGuidePrompt(prompt: string, expertId?: string | null): void {
  const { instruction, setInstruction, giveConversationMode } = useWorkspaceStore.getState();
  // Another example takes the place of one that the author has only looked at.
  if (isGuided(instruction)) setInstruction(beforeGuided);
  else beforeGuided = instruction;
  sendPromptToComposer(prompt);
  lastGuided = useWorkspaceStore.getState().instruction;
  const { experts } = useConversationStore.getState();
  const expert = experts.find(({ id, enabled }) => id === expertId && enabled);
  if (expert) giveConversationMode(expert.id);
}

/** Whether this text is as a ready prompt has left it. */
export const isGuided = (instruction: string): boolean =>
  instruction !== '' && instruction === lastGuided;
