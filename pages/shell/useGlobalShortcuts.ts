import { useEffect } from 'react';
import { isImagePath } from '../../shared/fileKinds';
import { matchesDigitShortcut, matchesShortcut } from '../kit/shortcuts';
import { useAppUpdateStore } from '../stores/appUpdateStore';
import { useConversationStore } from '../stores/conversationStore';
import { isDialogOpen } from '../stores/isDialogOpen';
import { useSettingsStore } from '../stores/settingsStore';
import { useWorkspaceStore } from '../stores/workspaceStore';

interface Shortcut {
  readonly matches: (event: KeyboardEvent) => boolean;
  readonly run: () => void;
}

/** The code of every key that an input method has taken. */
const TAKEN_BY_INPUT_METHOD = 229;

const settings = () => useSettingsStore.getState();
const conversations = () => useConversationStore.getState();

const key =
  (code: string, modifiers?: Parameters<typeof matchesShortcut>[2]) => (event: KeyboardEvent) =>
    matchesShortcut(event, code, modifiers);

/** These two also change from one dialog to the other. */
const overDialogs: readonly Shortcut[] = [
  {
    matches: key('Semicolon'),
    run: () => {
      settings().setConversationSearchOpen(false);
      settings().setSettingsPanelOpen(false);
      settings().setInternalSettingsOpen(true);
    },
  },
  {
    matches: key('Comma'),
    run: () => {
      settings().setConversationSearchOpen(false);
      settings().setInternalSettingsOpen(false);
      conversations().openSettings();
    },
  },
];

const inWorkspace: readonly Shortcut[] = [
  { matches: key('KeyN'), run: () => conversations().createConversation() },
  {
    matches: key('KeyK'),
    run: () => {
      if (conversations().selectedProject) settings().setConversationSearchOpen(true);
    },
  },
  { matches: key('KeyF', { shift: true }), run: () => conversations().openFileSearch() },
  { matches: key('KeyJ'), run: () => conversations().toggleRightPanel() },
  {
    matches: (event) => matchesDigitShortcut(event, 1, { alt: true }),
    run: () => conversations().openRightPanel(),
  },
  { matches: key('KeyS', { shift: true }), run: () => conversations().openSkillsPage() },
  {
    // The browser's own "save page" must never come up, whatever is open.
    matches: key('KeyS'),
    run: () => {
      const { selectedFile } = useWorkspaceStore.getState();
      if (!selectedFile || isImagePath(selectedFile.path)) return;
      // What went wrong has been told by the time this fails.
      conversations()
        .saveSelectedFile()
        .catch(() => {});
    },
  },
  {
    // With these keys input methods change between Chinese and English punctuation.
    matches: (event) => event.keyCode !== TAKEN_BY_INPUT_METHOD && matchesShortcut(event, 'Period'),
    run: () => {
      if (conversations().isGenerating) conversations().cancelGeneration();
    },
  },
];

/** Keys that change what lies hidden would do so unseen. */
const isGlobalOverlayOpen = () => settings().isCreationPageOpen || isDialogOpen();

/** Nothing comes before an update that has to be made. */
const mustUpdate = () => useAppUpdateStore.getState().status?.enforcement?.required === true;

function handleKey(event: KeyboardEvent): void {
  if (event.repeat) return;
  const isMeant = ({ matches }: Shortcut) => matches(event);
  const general = overDialogs.find(isMeant);
  const shortcut = general ?? inWorkspace.find(isMeant);
  if (!shortcut) return;
  event.preventDefault();
  if (general ? !mustUpdate() : !isGlobalOverlayOpen()) shortcut.run();
}

/** The keys that work anywhere in the main window. */
export function useGlobalShortcuts(): void {
  useEffect(() => {
    window.addEventListener('keydown', handleKey);
    return () => window.removeEventListener('keydown', handleKey);
  }, []);
}
