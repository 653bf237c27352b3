import { X } from 'lucide-react';
import { Dialog as Radix } from 'radix-ui';
import { type CSSProperties, type ReactNode, useRef } from 'react';
import { classes } from './classes';
import { Icon } from './Icon';

export interface DialogProps {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
  readonly title: ReactNode;
  readonly description?: ReactNode;
  /** A picture before the title. */
  readonly badge?: ReactNode;
  readonly children?: ReactNode;
  /** The buttons at the end. */
  readonly footer?: ReactNode;
  readonly width?: number;
  readonly className?: string;
  /** No close button, and neither Escape nor a click outside closes it. */
  readonly isBlocking?: boolean;
  readonly hasCloseButton?: boolean;
}

/** What a dialog does with the focus when it closes: it goes back to where it was. */
export function useReturnedFocus(isOpen: boolean): (event: Event) => void {
  const focusedBefore = useRef<Element>(null);
  const wasOpen = useRef(false);
  if (isOpen !== wasOpen.current) {
    wasOpen.current = isOpen;
    // Here and not in an effect: a field with autofocus takes the focus before any effect runs.
    if (isOpen) focusedBefore.current = document.activeElement;
  }
  return (event) => {
    event.preventDefault();
    if (focusedBefore.current instanceof HTMLElement) focusedBefore.current.focus();
  };
}

/** A modal dialog. It holds the focus while it is open, and gives it back to where it was. */
export function Dialog({
  open,
  onOpenChange,
  title,
  description,
  badge,
  children,
  footer,
  width,
  className,
  isBlocking = false,
  hasCloseButton = !isBlocking,
}: DialogProps) {
  const returnFocus = useReturnedFocus(open);
  const keepOpen = (event: Event) => {
    if (isBlocking) event.preventDefault();
  };
  return (
    <Radix.Root open={open} onOpenChange={onOpenChange}>
      <Radix.Portal>
        <Radix.Overlay className="scrim">
          <Radix.Content
            className={classes('dialog', className)}
            style={width ? ({ '--dialog-w': `${width}px` } as CSSProperties) : undefined}
            {...(description ? {} : { 'aria-describedby': undefined })}
            onCloseAutoFocus={returnFocus}
            onEscapeKeyDown={keepOpen}
            onInteractOutside={keepOpen}
          >
            <header className="dialog-head">
              {badge}
              <Radix.Title>{title}</Radix.Title>
              {description && <Radix.Description>{description}</Radix.Description>}
            </header>
            {children && <div className="dialog-body">{children}</div>}
            {footer && <footer className="dialog-foot">{footer}</footer>}
            {hasCloseButton && (
              // Without a tooltip: Escape would close that, and the dialog only the next time.
              <Radix.Close className="icon-btn dialog-close" aria-label="关闭">
                <Icon of={X} />
              </Radix.Close>
            )}
          </Radix.Content>
        </Radix.Overlay>
      </Radix.Portal>
    </Radix.Root>
  );
}
