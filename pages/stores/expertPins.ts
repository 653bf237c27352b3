import { isRecord, textsOf } from '../../shared/jsonValues';
import type { ExpertRecord } from '../../shared/records/expert';
import { bridge } from '../bridge/bridge';
import { signedInUserId } from './authStore';
import { byExpertOrder } from './conversationModes';
import type { ConversationStoreAccess, SharedActions } from './conversationState';
import { readJsonEntry, writeEntry } from './pageStorage';

export const maxPinnedExperts = 8;
const OFFERED_AT_FIRST = 3;
const PREFERENCE = 'experts.composer';
/** A copy of the account's preference, for when nobody is signed in. */
const STORAGE_KEY = 'inkloom.expertPins';

const unique = (ids: readonly string[]) => [...new Set(ids)].slice(0, maxPinnedExperts);

/** The stored pins; an empty list is a choice too, anything unreadable is none. */
function normalizePinnedExpertIds(value: unknown): readonly string[] | undefined {
  if (!isRecord(value) || !Array.isArray(value.pinnedExpertIds)) return undefined;
  return unique(textsOf(value.pinnedExpertIds));
}

function defaultPinnedExpertIds(experts: readonly ExpertRecord[]): readonly string[] {
  const enabled = experts.filter((expert) => expert.enabled);
  const own = enabled.filter(({ origin }) => origin === 'local');
  const official = enabled
    .filter(({ origin }) => origin !== 'local')
    .sort(byExpertOrder)
    .slice(0, OFFERED_AT_FIRST);
  return unique([...official, ...own].map(({ id }) => id));
}

const asRecord = (pinnedExpertIds: readonly string[]) => ({ pinnedExpertIds });
const storeCopy = (ids: readonly string[]) =>
  writeEntry(STORAGE_KEY, JSON.stringify(asRecord(ids)));
const savePreference = (ids: readonly string[]) =>
  bridge.saveUserPreference(PREFERENCE, asRecord(ids)).catch(() => {});

export interface ExpertPinActions extends Pick<SharedActions, 'refreshExpertPins'> {
  setExpertPinned(expertId: string, isPinned: boolean): Promise<void>;
}

/** The experts that the composer always offers. */
export function expertPinActions({ get, set }: ConversationStoreAccess): ExpertPinActions {
  const keep = (pinnedExpertIds: readonly string[]) => set({ pinnedExpertIds });

  return {
    async refreshExpertPins() {
      const copy = normalizePinnedExpertIds(readJsonEntry(STORAGE_KEY));
      const fallback = copy ?? defaultPinnedExpertIds(get().experts);
      if (!signedInUserId()) {
        keep(fallback);
        return;
      }
      try {
        const { value } = await bridge.getUserPreference(PREFERENCE);
        const stored = normalizePinnedExpertIds(value);
        keep(stored ?? fallback);
        if (stored) storeCopy(stored);
        // Never what is offered at first: not all experts may be known yet.
        else if (copy) void savePreference(copy);
      } catch {
        keep(fallback);
      }
    },

    async setExpertPinned(expertId, isPinned) {
      const others = get().pinnedExpertIds.filter((id) => id !== expertId);
      const { experts } = get();
      const isLiving = (pin: string) => experts.some(({ id, enabled }) => id === pin && enabled);
      if (isPinned && others.filter(isLiving).length >= maxPinnedExperts) {
        get().showNotice(
          '常驻专家已达上限',
          `对话栏最多常驻 ${maxPinnedExperts} 位专家，请先取消一位。`,
        );
        return;
      }
      // A pin without an expert takes no place, but its expert may only be away with the service.
      if (isPinned && others.length >= maxPinnedExperts) {
        others.splice(
          others.findIndex((id) => !isLiving(id)),
          1,
        );
      }
      const ids = isPinned ? [...others, expertId] : others;
      keep(ids);
      storeCopy(ids);
      if (signedInUserId()) await savePreference(ids);
    },
  };
}
