import { Tooltip as Radix } from 'radix-ui';
import type { ReactElement } from 'react';

const withKeys = /^(.+) \((.+)\)$/;

/** Stands once around all pages, so that a second tooltip follows the first without a wait. */
export const TooltipProvider = Radix.Provider;

/** Says what a control does. A shortcut in parentheses at the end is set apart. */
export function Tooltip({
  text,
  side = 'bottom',
  delayMs,
  children,
}: {
  readonly text: string;
  readonly side?: 'top' | 'right' | 'bottom' | 'left';
  /** Shorter than elsewhere where there is nothing to do but to read. */
  readonly delayMs?: number;
  readonly children: ReactElement;
}) {
  const [, words = text, keys] = withKeys.exec(text) ?? [];
  return (
    <Radix.Root delayDuration={delayMs}>
      <Radix.Trigger asChild>{children}</Radix.Trigger>
      <Radix.Portal>
        <Radix.Content className="tooltip" side={side} sideOffset={6} collisionPadding={8}>
          {words}
          {keys && <span>{keys}</span>}
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  );
}
