import { Popover as Radix } from 'radix-ui';
import type { ReactElement, ReactNode } from 'react';
import { classes } from './classes';
import type { Opening } from './Dialog';

/** A small surface above its button, for what is more than a list of actions. */
export function Popover({
  trigger,
  children,
  className,
  ...opening
}: Opening & {
  readonly trigger: ReactElement;
  readonly children: ReactNode;
  readonly className?: string;
}) {
  return (
    <Radix.Root {...opening}>
      <Radix.Trigger asChild>{trigger}</Radix.Trigger>
      <Radix.Portal>
        <Radix.Content
          className={classes('menu', className)}
          side="top"
          align="start"
          sideOffset={6}
          collisionPadding={8}
        >
          {children}
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  );
}
