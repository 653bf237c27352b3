import { X } from 'lucide-react';
import { Dialog } from 'radix-ui';
import type { ReactNode } from 'react';
import { Icon } from './Icon';

interface DrawerSheetProps extends Omit<Dialog.DialogContentProps, 'title'> {
  readonly title: string;
  readonly closeLabel?: string;
  /** Stays in sight below what scrolls. */
  readonly footer?: ReactNode;
}

/**
 * A note that slips in from the side. The veil around it says how much it covers: a panel or the whole
 * window.
 */
export function DrawerSheet({
  title,
  closeLabel = '关闭',
  footer,
  children,
  ...content
}: DrawerSheetProps) {
  return (
    <Dialog.Content className="drawer" aria-describedby={undefined} {...content}>
      <header className="drawer-head">
        <Dialog.Title asChild>
          <span className="cut grow">{title}</span>
        </Dialog.Title>
        <Dialog.Close className="icon-btn" aria-label={closeLabel}>
          <Icon of={X} />
        </Dialog.Close>
      </header>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a long note is scrolled by keys. */}
      <div className="drawer-body" tabIndex={0}>
        {children}
      </div>
      {footer}
    </Dialog.Content>
  );
}
