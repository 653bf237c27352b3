import { libraryMentionPlainText } from '../../../shared/libraryMentions';
import type { PetAnimation, PetRunContext } from '../../../shared/records/pet';
import { bridge } from '../../bridge/bridge';
import type { ListedProject } from '../../bridge/projectOperations';
import type { ConversationStoreAccess } from '../conversationState';
import { pagesRelease } from '../pagesRelease';
import { useSettingsStore } from '../settingsStore';

const JOY_MS = 1200;

export const buildPetRunContext = (
  { id, name }: ListedProject,
  runKey: string,
  runId: string,
  title: string,
): PetRunContext => ({
  projectId: id,
  projectName: name,
  runId,
  runKey,
  title: libraryMentionPlainText(title) || '当前 run',
});

/** The pet's page came with the program: it has no part in the storage of a release's pages. */
function lookForPet() {
  if (!pagesRelease()) return undefined;
  const { appearanceMode, accentColor, appFont } = useSettingsStore.getState();
  return { appearanceMode, accentColor, appFont };
}

/** Lets the pet on the desktop mirror the run that matters most. */
export function petState({ get, writeState }: ConversationStoreAccess) {
  let shown: { readonly animation: PetAnimation; readonly reason: string } = {
    animation: 'idle',
    reason: 'ready',
  };
  let lastSent = '';
  let timer: ReturnType<typeof setTimeout> | undefined;

  const currentRun = () => {
    const { runningRunTokens, unreadCompletedRunKeys, petRunContextsByKey } = get();
    const keys = [...Object.keys(runningRunTokens), ...unreadCompletedRunKeys];
    return keys.map((key) => petRunContextsByKey[key]).find(Boolean);
  };
  const publish = (next = shown) => {
    shown = next;
    const state = { ...shown, run: currentRun(), look: lookForPet() };
    const text = JSON.stringify(state);
    if (text === lastSent) return;
    lastSent = text;
    // There may be no pet; nobody misses it then.
    bridge.setPetState({ ...state, updatedAt: new Date().toISOString() }).catch(() => {});
  };

  useSettingsStore.subscribe(() => publish());

  return {
    publish: () => publish(),
    setContext: (context: PetRunContext) =>
      writeState({
        petRunContextsByKey: { ...get().petRunContextsByKey, [context.runKey]: context },
      }),
    set(animation: PetAnimation, reason: string) {
      clearTimeout(timer);
      publish({ animation, reason });
    },
    flash(animation: PetAnimation, reason: string) {
      clearTimeout(timer);
      publish({ animation, reason });
      timer = setTimeout(() => publish({ animation: 'idle', reason: `${reason}:idle` }), JOY_MS);
    },
  };
}

export type PetState = ReturnType<typeof petState>;
