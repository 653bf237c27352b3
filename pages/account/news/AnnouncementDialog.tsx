import {
  ArrowUpRight,
  Bell,
  CircleAlert,
  Gift,
  type LucideIcon,
  Megaphone,
  Wrench,
} from 'lucide-react';
import { useEffect, useState } from 'react';
import { textOf } from '../../../shared/jsonValues';
import { openOutside } from '../../bridge/siteAddress';
import { Button } from '../../kit/Button';
import { Dialog } from '../../kit/Dialog';
import { Icon } from '../../kit/Icon';
import { useAnnouncementStore } from './announcementStore';
import styles from './news.module.css';

const kinds: Readonly<Record<string, { readonly label: string; readonly icon: LucideIcon }>> = {
  info: { label: '通知', icon: Bell },
  promotion: { label: '活动', icon: Gift },
  maintenance: { label: '维护', icon: Wrench },
  important: { label: '重要', icon: CircleAlert },
};

/** Opens by itself while there is something to announce. */
export function AnnouncementDialog() {
  const { current, initialize, close } = useAnnouncementStore();
  useEffect(initialize, [initialize]);
  // While it fades out, the dialog still shows what it showed.
  const [shown, setShown] = useState(current);
  if (current && current !== shown) setShown(current);
  if (!shown) return null;
  const { label, icon } = kinds[String(shown.type)] ?? { icon: Megaphone };
  const buttonText = textOf(shown.buttonText);
  const buttonUrl = textOf(shown.buttonUrl);
  return (
    <Dialog
      open={current !== undefined}
      onOpenChange={(open) => !open && close()}
      badge={
        <p className={styles.kind}>
          <Icon of={icon} size={14} />
          {label}
        </p>
      }
      title={shown.title}
      spokenDescription="运营公告"
      footer={
        <>
          {buttonText && buttonUrl && (
            <Button
              onClick={() => {
                close();
                openOutside(buttonUrl);
              }}
            >
              {buttonText}
              <Icon of={ArrowUpRight} size={14} />
            </Button>
          )}
          {/* Enter puts the news away, and never leads out of the workbench. */}
          <Button tone="primary" autoFocus onClick={close}>
            知道了
          </Button>
        </>
      }
    >
      <p className={styles.letter}>{shown.content}</p>
    </Dialog>
  );
}
