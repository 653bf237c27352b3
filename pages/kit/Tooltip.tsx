import { Tooltip as Radix } from 'radix-ui';
import { type FocusEvent, type ReactElement, type ReactNode, useState } from 'react';
import { wasPointerLast } from './lastPress';

const withKeys = /^(.+) \((.+)\)$/;

/** Stands once around all pages, so that a second tooltip follows the first without a wait. */
export const TooltipProvider = Radix.Provider;

interface Place {
  readonly side?: 'top' | 'right' | 'bottom' | 'left';
  readonly align?: 'start' | 'center' | 'end';
  /** Shorter than elsewhere where there is nothing to do but to read. */
  readonly delayMs?: number;
}

/** Shows more of a thing while the pointer or the focus rests on it, and tells it to screen readers. */
export function HoverCard({
  trigger,
  children,
  className,
  delayMs,
  isText = false,
  ...place
}: Place & {
  readonly trigger: ReactElement;
  readonly children: ReactNode;
  readonly className: string;
  /** There is nothing in it for the pointer. */
  readonly isText?: boolean;
}) {
  const [isOpen, setIsOpen] = useState(false);
  // On the way into the card the pointer takes the focus from an item of a menu.
  const stay = (event: FocusEvent) => {
    if (!isText && wasPointerLast()) event.preventDefault();
  };
  return (
    <Radix.Root delayDuration={delayMs} open={isOpen} onOpenChange={setIsOpen}>
      {/* The press that opens a menu is taken by that: it would lie under the card. */}
      <Radix.Trigger asChild onBlur={stay} onPointerDown={() => setIsOpen(false)}>
        {trigger}
      </Radix.Trigger>
      <Radix.Portal>
        <Radix.Content className={className} sideOffset={6} collisionPadding={8} {...place}>
          {children}
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  );
}

/** Says what a control does. A shortcut in parentheses at the end is set apart. */
export function Tooltip({
  text,
  side = 'bottom',
  children,
  ...place
}: Place & { readonly text: string; readonly children: ReactElement }) {
  const [, words = text, keys] = withKeys.exec(text) ?? [];
  return (
    <HoverCard isText className="tooltip" side={side} trigger={children} {...place}>
      {words}
      {keys && <span>{keys}</span>}
    </HoverCard>
  );
}
