import { conversationOfKey, isKeyOfProject } from '../../../shared/conversationKey';
import { isCloudId } from '../../../shared/isCloudId';
import { bridge } from '../../bridge/bridge';
import { NOTHING_UNSENT, type Unsent, unsentIn, useWorkspaceStore } from '../workspaceStore';

/** What the host holds of each composer, by the key of its conversation. */
const kept = new Map<string, Unsent>();
const recalled = new Map<string, Promise<void>>();

const isSame = (a: Unsent, b: Unsent) =>
  a.instruction === b.instruction &&
  a.externalReferences.length === b.externalReferences.length &&
  a.externalReferences.every((reference, at) => reference === b.externalReferences[at]);

async function keep(key: string, unsent: Unsent): Promise<void> {
  const { projectId } = conversationOfKey(key);
  const { instruction: text, externalReferences: references } = unsent;
  if (isSame(unsent, NOTHING_UNSENT)) await bridge.forgetDraft(projectId, 'composer', key);
  else await bridge.keepDraft(projectId, { kind: 'composer', name: key, text, references });
}

/** Keeps what stands in the composers. What was sent or deleted is let go. */
export async function keepComposers(): Promise<void> {
  const states = Object.entries(useWorkspaceStore.getState().conversationComposerStateByKey);
  await Promise.all(
    states.map(async ([key, composer]) => {
      const unsent = unsentIn(composer);
      const before = kept.get(key) ?? NOTHING_UNSENT;
      if (isSame(unsent, before)) return;
      kept.set(key, unsent);
      await keep(key, unsent).catch(() => kept.set(key, before));
    }),
  );
}

/** Puts back what stood in the composers of a project when the page or the host ended. */
async function recall(projectId: string): Promise<void> {
  // Of a work that was listed late, or anew, this page has handed over some words itself.
  const own = new Set(kept.keys());
  const read = await bridge.readDrafts(projectId, 'composer');
  const drafts = read.filter(({ name }) => !own.has(name));
  for (const { name, text, references = [] } of drafts) {
    kept.set(name, { instruction: text, externalReferences: references });
  }
  useWorkspaceStore.getState().recallInstructions(drafts);
}

/** Does so once for each project; whoever asks meanwhile waits as well. */
export async function recallComposers(projectIds: readonly string[]): Promise<void> {
  const recalls = projectIds.map((id) => {
    const recalling = recalled.get(id) ?? recall(id);
    recalled.set(id, recalling);
    return recalling.catch(() => recalled.delete(id));
  });
  await Promise.all(recalls);
}

/** With a project go the composers of its conversations: another one may get its id. */
export function forgetComposers(projectId: string): void {
  const isLeft = (key: string) => !isKeyOfProject(key, projectId);
  for (const key of kept.keys()) {
    if (isLeft(key)) continue;
    kept.delete(key);
    // A work in the cloud leaves nothing behind that would go with it.
    if (isCloudId(projectId)) void bridge.forgetDraft(projectId, 'composer', key).catch(() => {});
  }
  const { conversationComposerStateByKey: states } = useWorkspaceStore.getState();
  const left = Object.entries(states).filter(([key]) => isLeft(key));
  useWorkspaceStore.setState({ conversationComposerStateByKey: Object.fromEntries(left) });
}
