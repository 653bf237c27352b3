import { parseCloudId } from '../cloud/cloudIds';
import { signedInUserId } from './authStore';
import { useWorkspaceStore } from './workspaceStore';

interface Place {
  readonly projectId: string | null;
  readonly conversationId: string | null;
}

export const currentPlace = (): Place => {
  const { selectedProjectId, selectedConversationId } = useWorkspaceStore.getState();
  return { projectId: selectedProjectId, conversationId: selectedConversationId };
};

let left: { readonly place: Place; readonly instead: Promise<Place> } | undefined;

/**
 * A session may end while its author is in the middle of a work in the cloud. By the time that `turned`
 * ends, the window has turned to another one by itself.
 */
export function leaveCloudWork(place: Place, turned: Promise<unknown>): void {
  left = { place, instead: turned.then(currentPlace) };
}

/** Goes back there once the works are listed, unless the author has turned to something else. */
export async function returnToCloudWork(listed: readonly { readonly id: string }[]): Promise<void> {
  const { projectId, conversationId } = left?.place ?? {};
  if (!left || !projectId || parseCloudId(projectId).owner !== signedInUserId()) return;
  const instead = await left.instead;
  left = undefined;
  const now = currentPlace();
  const hasStayed =
    now.projectId === instead.projectId && now.conversationId === instead.conversationId;
  if (hasStayed && listed.some(({ id }) => id === projectId)) {
    useWorkspaceStore.getState().setSelection(projectId, conversationId ?? null);
  }
}
