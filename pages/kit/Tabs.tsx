import { Tabs as Radix } from 'radix-ui';
import type { ReactNode } from 'react';

/** The tabs of a page, of which the current one hangs on the thread. Its panel follows as children. */
export function Tabs<V extends string>({
  value,
  onChange,
  tabs,
  label,
  className,
  children,
}: {
  readonly value: V;
  readonly onChange: (value: V) => void;
  readonly tabs: readonly { readonly value: V; readonly label: ReactNode }[];
  readonly label: string;
  readonly className?: string;
  readonly children?: ReactNode;
}) {
  return (
    <Radix.Root
      className={className}
      value={value}
      onValueChange={(next) => {
        const tab = tabs.find((candidate) => candidate.value === next);
        if (tab) onChange(tab.value);
      }}
    >
      <Radix.List className="tabs" aria-label={label}>
        {tabs.map((tab) => (
          <Radix.Trigger key={tab.value} value={tab.value}>
            {tab.label}
          </Radix.Trigger>
        ))}
      </Radix.List>
      <Radix.Content value={value}>{children}</Radix.Content>
    </Radix.Root>
  );
}
