import { join } from 'node:path';
import { inTurn } from '../../shared/inTurn';
import type { ConversationRecord } from '../../shared/records/conversation';
import { readListToChange, writeJsonFileAtomically } from '../disk/jsonFiles';
import { findConversations } from './lostConversations';
import { ensureProjectFolders } from './projectStore';
import { projectStateRoot } from './stateRoots';

type Conversations = readonly ConversationRecord[];

const indexPath = (projectId: string): string =>
  join(projectStateRoot(projectId), 'conversations', 'index.json');

/** The list as it stands; one that is damaged or lost is made anew from the messages. */
async function readList(projectId: string): Promise<Conversations> {
  const path = indexPath(projectId);
  const conversations = await readListToChange<ConversationRecord>(path, '对话列表');
  if (conversations) return conversations;
  const found = await findConversations(projectId);
  // To read all messages takes a while: once is enough.
  if (found.length > 0) await writeJsonFileAtomically(path, found).catch(() => {});
  return found;
}

/** What stands there once all changes that were asked for before are made. */
export async function readConversations(projectId: string): Promise<Conversations> {
  return inTurn(indexPath(projectId), () => readList(projectId));
}

/** Runs, renames and pins of one project may come at one time: each sees what the last one left. */
export async function changeConversations(
  projectId: string,
  change: (conversations: Conversations) => Conversations | Promise<Conversations>,
): Promise<Conversations> {
  const path = indexPath(projectId);
  return inTurn(path, async () => {
    await ensureProjectFolders(projectId);
    const before = await readList(projectId);
    const after = await change(before);
    if (after !== before) await writeJsonFileAtomically(path, after);
    return after;
  });
}

/** Changes one entry in its place; none when there is no such conversation. */
export async function changeConversation(
  projectId: string,
  conversationId: string,
  change: (conversation: ConversationRecord) => Partial<ConversationRecord>,
): Promise<ConversationRecord | undefined> {
  const isMeant = ({ id }: ConversationRecord) => id === conversationId;
  const after = await changeConversations(projectId, (conversations) =>
    conversations.some(isMeant)
      ? conversations.map((each) => (isMeant(each) ? { ...each, ...change(each) } : each))
      : conversations,
  );
  return after.find(isMeant);
}
