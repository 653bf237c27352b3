import { TooltipProvider } from '../Tooltip';
import { ControlSpecimens } from './ControlSpecimens';
import { ConversationSpecimens } from './ConversationSpecimens';
import { OverlaySpecimens } from './OverlaySpecimens';
import { StyleSpecimens } from './StyleSpecimens';
import styles from './specimens.module.css';

/** Every widget in every state, on one page: the quickest look at what a change of style does. */
export function KitPage() {
  return (
    <TooltipProvider>
      <main className={styles.page}>
        <header className={styles.head}>
          <h1>墨与线</h1>
          <p className="muted">界面组件与状态</p>
        </header>
        <StyleSpecimens />
        <ControlSpecimens />
        <OverlaySpecimens />
        <ConversationSpecimens />
      </main>
    </TooltipProvider>
  );
}
