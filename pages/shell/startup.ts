import { useEffect } from 'react';
import { rowClass } from '../reading/rowClass';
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

const FIELD = '[contenteditable], textarea, input';

/** The browser moves what is dragged. A passage that is shown to the agent stays in its chapter. */
function keepDraggedWords(): void {
  let field: Element | null | undefined;
  const fieldOf = ({ target }: Event) => (target as Element).closest?.(FIELD);
  const note = (event: DragEvent) => {
    field = fieldOf(event);
  };
  const keep = (event: InputEvent) => {
    if (event.inputType === 'deleteByDrag' && fieldOf(event) !== field) event.preventDefault();
  };
  document.addEventListener('drop', note, true);
  document.addEventListener('beforeinput', keep, true);
}

/** The browser measures what is pasted as it comes, before any page has seen it. */
function expectLongRows(): void {
  const expect = ({ target, clipboardData }: ClipboardEvent) => {
    const row = rowClass(clipboardData?.getData('text/plain') ?? '');
    if (row) (target as Element).closest(FIELD)?.classList.add(row);
  };
  document.addEventListener('paste', expect, true);
}

/**
 * "Select all" means the text that was clicked last. The browser takes the whole window, and a copied chapter would
 * bring the names of the author's other works to its readers.
 */
function selectWithinText(): void {
  let place: Node | null | undefined;
  // A click into what is selected leaves no selection.
  document.addEventListener('pointerdown', () => {
    place = getSelection()?.anchorNode ?? place;
  });
  document.addEventListener('selectstart', (event) => {
    const node = getSelection()?.anchorNode ?? place;
    const element = node instanceof Element ? node : node?.parentElement;
    const text = element?.closest('.msg-text, article');
    if (event.target !== document.body || !text?.isConnected) return;
    event.preventDefault();
    getSelection()?.selectAllChildren(text);
  });
  // Three clicks reach up to the next paragraph, and a sentence copied out of a quote would come as one.
  document.addEventListener('click', ({ detail, target }) => {
    const paragraph = detail === 3 && (target as Element).closest('article p');
    if (paragraph && !paragraph.contains(getSelection()?.focusNode ?? paragraph))
      getSelection()?.extend(paragraph, paragraph.childNodes.length);
  });
}

let hasStarted = false;

/** Once for each load of the page, however often the root is mounted. */
function startOnce(): void {
  if (hasStarted) return;
  hasStarted = true;
  reportHiding();
  keepUndoInItsField();
  keepDraggedWords();
  expectLongRows();
  selectWithinText();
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
