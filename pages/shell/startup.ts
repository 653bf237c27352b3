import { useEffect } from 'react';
import { track } from '../stores/analytics';
import { useAppUpdateStore } from '../stores/appUpdateStore';
import { useAuthStore } from '../stores/authStore';
import { useConversationStore } from '../stores/conversationStore';
import { tellOfDamagedRecords } from '../stores/damagedRecords';
import { keepWordsWhileTyping } from '../stores/documents/keepWords';
import { useSettingsStore } from '../stores/settingsStore';
import { onWindowReturn } from '../stores/staleness';
import { loadLaterParts } from './laterParts';
import { dropSecondClicks } from './secondClick';

const loadedAt = Date.now();
const MODEL_REFRESH_SPACING = 30_000;

function reportHiding(): void {
  document.addEventListener('visibilitychange', () => {
    if (document.visibilityState !== 'hidden') return;
    track('page_hidden', { sessionDurationMs: Date.now() - loadedAt, surface: 'desktop' });
  });
}

/**
 * The browser undoes what was typed last in the whole window. With the caret in the composer that may
 * be the end of a chapter, out of sight.
 */
function keepUndoInItsField(): void {
  const keep = (event: InputEvent) => {
    const { activeElement, body } = document;
    const isElsewhere = activeElement !== body && !(event.target as Node).contains(activeElement);
    if (event.inputType.startsWith('history') && isElsewhere) event.preventDefault();
  };
  document.addEventListener('beforeinput', keep, true);
}

let hasStarted = false;

/** Once for each load of the page, however often the root is mounted. */
function startOnce(): void {
  if (hasStarted) return;
  hasStarted = true;
  reportHiding();
  keepUndoInItsField();
  dropSecondClicks();
  track('app_opened', { desktop: window.quenda !== undefined });
  useConversationStore.getState().initialize();
  useAuthStore.getState().initialize();
  void useAppUpdateStore.getState().initialize();
  void tellOfDamagedRecords().catch(() => {});
  loadLaterParts();
}

/** The models on offer belong to the account, and may change while the window is away. */
function followModels(): () => void {
  const { refreshChatModels } = useSettingsStore.getState();
  void refreshChatModels();
  return onWindowReturn(refreshChatModels, MODEL_REFRESH_SPACING);
}

/** Sets the stores of the pages going, and keeps them in step with the shell and the account. */
export function useStartup(): void {
  const isSignedIn = useAuthStore(({ state }) => state.status === 'signed-in');
  useEffect(
    () =>
      window.inkloomShell?.onReloadRequested(async () => {
        const { interfaceReloadGuard } = await import('./interfaceReloadGuard');
        await interfaceReloadGuard();
      }),
    [],
  );
  useEffect(startOnce, []);
  useEffect(keepWordsWhileTyping, []);
  useEffect(() => (isSignedIn ? followModels() : undefined), [isSignedIn]);
}
