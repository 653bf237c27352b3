import { X } from 'lucide-react';
import { Dialog as Radix } from 'radix-ui';
import { type CSSProperties, type ReactNode, useRef } from 'react';
import { IconButton } from './Button';
import { classes } from './classes';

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
  const focusedBefore = useRef<Element>(null);
  const wasOpen = useRef(false);
  if (open !== wasOpen.current) {
    wasOpen.current = open;
    // Here and not in an effect: a field with autofocus takes the focus before any effect runs.
    if (open) focusedBefore.current = document.activeElement;
  }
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
            onCloseAutoFocus={(event) => {
              event.preventDefault();
              if (focusedBefore.current instanceof HTMLElement) focusedBefore.current.focus();
            }}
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
              <Radix.Close asChild>
                <IconButton icon={X} title="关闭" className="dialog-close" />
              </Radix.Close>
            )}
          </Radix.Content>
        </Radix.Overlay>
      </Radix.Portal>
    </Radix.Root>
  );
}
