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

const surface = ({ className, ...props }: Omit<FloatingProps, 'trigger'>) => ({
  className: classes('menu', className),
  sideOffset: 6,
  collisionPadding: 8,
  ...props,
});

/** A small surface beside its button, for what is more than a list of actions. */
export function Popover({
  trigger,
  open,
  onOpenChange,
  ...props
}: FloatingProps & {
  readonly open?: boolean;
  readonly onOpenChange?: (open: boolean) => void;
}) {
  return (
    <RadixPopover.Root open={open} onOpenChange={onOpenChange}>
      <RadixPopover.Trigger asChild>{trigger}</RadixPopover.Trigger>
      <RadixPopover.Portal>
        <RadixPopover.Content align="start" {...surface(props)} />
      </RadixPopover.Portal>
    </RadixPopover.Root>
  );
}

/** Shows more of a thing while the pointer rests on it. */
export function HoverCard({ trigger, ...props }: FloatingProps) {
  return (
    <RadixHoverCard.Root openDelay={200} closeDelay={120}>
      <RadixHoverCard.Trigger asChild>{trigger}</RadixHoverCard.Trigger>
      <RadixHoverCard.Portal>
        <RadixHoverCard.Content {...surface(props)} />
      </RadixHoverCard.Portal>
    </RadixHoverCard.Root>
  );
}
