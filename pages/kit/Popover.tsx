import { HoverCard as RadixHoverCard, Popover as RadixPopover } from 'radix-ui';
import type { ReactElement, ReactNode } from 'react';
import { classes } from './classes';

interface FloatingProps {
  readonly trigger: ReactElement;
  readonly children: ReactNode;
  readonly align?: 'start' | 'center' | 'end';
  readonly side?: 'top' | 'right' | 'bottom' | 'left';
  readonly className?: string;
}

const placement = { sideOffset: 6, collisionPadding: 8 };

/** A small surface beside its button, for what is more than a list of actions. */
export function Popover({
  trigger,
  children,
  align = 'start',
  side,
  className,
  open,
  onOpenChange,
}: FloatingProps & {
  readonly open?: boolean;
  readonly onOpenChange?: (open: boolean) => void;
}) {
  return (
    <RadixPopover.Root open={open} onOpenChange={onOpenChange}>
      <RadixPopover.Trigger asChild>{trigger}</RadixPopover.Trigger>
      <RadixPopover.Portal>
        <RadixPopover.Content
          className={classes('menu', className)}
          align={align}
          side={side}
          {...placement}
        >
          {children}
        </RadixPopover.Content>
      </RadixPopover.Portal>
    </RadixPopover.Root>
  );
}

/** Shows more of a thing while the pointer rests on it. */
export function HoverCard({ trigger, children, align = 'center', side, className }: FloatingProps) {
  return (
    <RadixHoverCard.Root openDelay={200} closeDelay={120}>
      <RadixHoverCard.Trigger asChild>{trigger}</RadixHoverCard.Trigger>
      <RadixHoverCard.Portal>
        <RadixHoverCard.Content
          className={classes('menu', className)}
          align={align}
          side={side}
          {...placement}
        >
          {children}
        </RadixHoverCard.Content>
      </RadixHoverCard.Portal>
    </RadixHoverCard.Root>
  );
}
