import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import type { ConversationStoreState } from '../stores/conversationState';
import { useConversationStore } from '../stores/conversationStore';
import { AppRoot } from './AppRoot';
import { BrokenInterface } from './BrokenInterface';

const FADE_MS = 160;
/** Far longer than two frames take. */
const UNSEEN_AFTER_MS = 3000;

/** Draws the pages, tells the shell once they stand, and takes the boot picture away. */
export function mountDesktopUi(): void {
  let hasFailed = false;
  const element = document.getElementById('root') as HTMLElement;
  const root = createRoot(element, {
    onUncaughtError: (error) => {
      console.error('Desktop UI failed', error);
      // Whatever was drawn is gone. Outside of this call there can be something new.
      if (!hasFailed) setTimeout(() => root.render(<BrokenInterface />));
      hasFailed = true;
    },
  });
  root.render(
    <StrictMode>
      <AppRoot />
    </StrictMode>,
  );
  void firstPicture().then(() => {
    if (!hasFailed) window.inkloomShell?.ready().catch(console.error);
    whenWorksAreRead(removeBootPicture);
  });
}

/** After two frames it has been painted. A window out of sight paints none, and works all the same. */
const firstPicture = () =>
  new Promise<unknown>((painted) => {
    requestAnimationFrame(() => requestAnimationFrame(painted));
    setTimeout(painted, UNSEEN_AFTER_MS);
  });

/** Until there is a work to show, the boot picture says all there is to say. */
function whenWorksAreRead(action: () => void): void {
  const isRead = ({ selectedProject, isLoadingProjects }: ConversationStoreState) =>
    selectedProject !== null || !isLoadingProjects;
  const look = () => {
    if (!isRead(useConversationStore.getState())) return;
    unsubscribe();
    action();
  };
  const unsubscribe = useConversationStore.subscribe(look);
  look();
}

function removeBootPicture(): void {
  const boot = document.getElementById('boot');
  if (!boot) return;
  boot.style.transition = `opacity ${FADE_MS}ms ease`;
  boot.style.opacity = '0';
  setTimeout(() => boot.remove(), 200);
}
