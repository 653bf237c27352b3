import { useWorkspaceStore } from './workspaceStore';

/** Puts a text below what stands in the composer, for the author to read, edit and send. */
export function sendPromptToComposer(text: string): void {
  const { setActivePage, addToInstruction, incrementComposerFocusSignal } =
    useWorkspaceStore.getState();
  setActivePage('workspace');
  addToInstruction(text);
  incrementComposerFocusSignal();
}
