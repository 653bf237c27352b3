import { X } from 'lucide-react';
import { Dialog as Radix } from 'radix-ui';
import type { CSSProperties, ReactNode } from 'react';
import { classes } from './classes';
import { Icon } from './Icon';
import { wasPointerLast } from './lastPress';
import { Net } from './Net';
import { useReturnedFocus } from './returnedFocus';

/** For a dialog that its view opens and closes. */
export interface Opening {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
}

export interface DialogProps extends Opening {
  readonly title: ReactNode;
  readonly description?: ReactNode;
  /** What a screen reader says of it in place of the description. */
  readonly spokenDescription?: string;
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

/** The short notices lie above every dialog: closing one closes nothing else. */
export const keepOpenUnderToasts = (event: Event): void => {
  const { target } = (event as CustomEvent<{ originalEvent: Event }>).detail.originalEvent;
  if (target instanceof Element && target.closest('.toast')) event.preventDefault();
};

const CONTROLS = 'button:enabled, input:enabled, textarea:enabled, [href], [tabindex="0"]';

/** Who opens a dialog by mouse looks at it first, and needs no ring around its first button. */
const takeFocus = (event: Event): void => {
  const dialog = event.target as HTMLElement;
  if (!wasPointerLast() || dialog.querySelector(CONTROLS)?.matches('input, textarea')) return;
  event.preventDefault();
  dialog.focus();
};

/** A modal dialog. It holds the focus while it is open, and gives it back to where it was. */
export function Dialog({
  open,
  onOpenChange,
  title,
  description,
  spokenDescription,
  badge,
  children,
  footer,
  width,
  className,
  isBlocking = false,
  hasCloseButton = !isBlocking,
}: DialogProps) {
  const returnFocus = useReturnedFocus(open);
  const Description = spokenDescription ? 'p' : Radix.Description;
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
            aria-description={spokenDescription}
            {...(description ? {} : { 'aria-describedby': undefined })}
            onOpenAutoFocus={takeFocus}
            onCloseAutoFocus={returnFocus}
            onEscapeKeyDown={keepOpen}
            onInteractOutside={isBlocking ? keepOpen : keepOpenUnderToasts}
          >
            <header className="dialog-head">
              {badge}
              <Radix.Title>{title}</Radix.Title>
              {description && <Description>{description}</Description>}
            </header>
            {children && (
              <div className="dialog-body">
                <Net subject={open}>{children}</Net>
              </div>
            )}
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
