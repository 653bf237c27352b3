import { Check, type LucideIcon } from 'lucide-react';
import { DropdownMenu as AtButton, ContextMenu as AtPointer } from 'radix-ui';
import {
  createContext,
  type KeyboardEvent,
  type ReactElement,
  type ReactNode,
  use,
  useMemo,
  useRef,
  useState,
} from 'react';
import { classes } from './classes';
import { Icon } from './Icon';
import { useReturnedFocus } from './returnedFocus';
import { HoverCard } from './Tooltip';

interface MenuKind {
  /** Both kinds have the same parts under the same names. */
  readonly parts: typeof AtButton | typeof AtPointer;
  readonly choose: (action: () => void) => void;
}

const MenuKindContext = createContext<MenuKind | null>(null);

function useMenuKind(): MenuKind {
  const kind = use(MenuKindContext);
  if (!kind) throw new Error('A menu item stands outside of a menu.');
  return kind;
}

/**
 * What an item does begins once the menu is gone and the focus is back where it was: a dialog that
 * the item opens can then give it back to the same place.
 */
function useChoice(parts: MenuKind['parts']) {
  const chosen = useRef<() => void>(undefined);
  const kind = useMemo<MenuKind>(
    () => ({
      parts,
      choose: (action) => {
        chosen.current = action;
      },
    }),
    [parts],
  );
  const runChosen = () => {
    const action = chosen.current;
    chosen.current = undefined;
    if (action) setTimeout(action);
  };
  return { kind, runChosen };
}

export interface MenuProps {
  /** The button that opens the menu. */
  readonly trigger: ReactElement<{ readonly disabled?: boolean }>;
  readonly children: ReactNode;
  readonly align?: 'start' | 'center' | 'end';
  readonly side?: 'top' | 'right' | 'bottom' | 'left';
  readonly className?: string;
  readonly onOpenChange?: (open: boolean) => void;
  readonly onKeyDown?: (event: KeyboardEvent<HTMLElement>) => void;
}

export function Menu({
  trigger,
  children,
  align = 'start',
  side = 'bottom',
  className,
  onOpenChange,
  onKeyDown,
}: MenuProps) {
  const { kind, runChosen } = useChoice(AtButton);
  const [isOpen, setIsOpen] = useState(false);
  // Who writes, and chooses something by mouse, writes on.
  const returnFocus = useReturnedFocus(isOpen);
  return (
    <AtButton.Root
      open={isOpen}
      onOpenChange={(open) => {
        setIsOpen(open);
        onOpenChange?.(open);
      }}
    >
      {/* A press reaches also a button that is disabled. */}
      <AtButton.Trigger asChild disabled={trigger.props.disabled}>
        {trigger}
      </AtButton.Trigger>
      <AtButton.Portal>
        <AtButton.Content
          className={classes('menu', className)}
          align={align}
          side={side}
          sideOffset={6}
          collisionPadding={8}
          onKeyDown={onKeyDown}
          onCloseAutoFocus={(event) => {
            returnFocus(event);
            runChosen();
          }}
        >
          <MenuKindContext value={kind}>{children}</MenuKindContext>
        </AtButton.Content>
      </AtButton.Portal>
    </AtButton.Root>
  );
}

/** The menu of a thing, at the pointer. */
export function ContextMenu({
  target,
  children,
  onOpenChange,
}: {
  readonly target: ReactElement;
  readonly children: ReactNode;
  readonly onOpenChange?: (open: boolean) => void;
}) {
  const { kind, runChosen } = useChoice(AtPointer);
  return (
    <AtPointer.Root onOpenChange={onOpenChange}>
      <AtPointer.Trigger asChild>{target}</AtPointer.Trigger>
      <AtPointer.Portal>
        <AtPointer.Content className="menu" collisionPadding={8} onCloseAutoFocus={runChosen}>
          <MenuKindContext value={kind}>{children}</MenuKindContext>
        </AtPointer.Content>
      </AtPointer.Portal>
    </AtPointer.Root>
  );
}

export interface MenuItemProps {
  readonly children: ReactNode;
  readonly onSelect: () => void;
  readonly icon?: LucideIcon;
  /** A short text at the right edge, such as a price or a shortcut. */
  readonly end?: ReactNode;
  readonly isDanger?: boolean;
  readonly disabled?: boolean;
}

export function MenuItem({ children, onSelect, icon, end, isDanger, disabled }: MenuItemProps) {
  const { parts, choose } = useMenuKind();
  return (
    <parts.Item
      className={classes('menu-item', isDanger && 'is-danger', disabled && 'is-disabled')}
      disabled={disabled}
      onSelect={() => choose(onSelect)}
    >
      {icon && <Icon of={icon} />}
      {children}
      {end !== undefined && <span className="end">{end}</span>}
    </parts.Item>
  );
}

export interface MenuChoiceProps {
  readonly value: string;
  readonly onChange: (value: string) => void;
  readonly options: readonly {
    readonly value: string;
    readonly label: ReactNode;
    readonly end?: ReactNode;
    readonly disabled?: boolean;
    /** More about the option, beside it while the pointer rests there. */
    readonly card?: ReactNode;
  }[];
}

const WithCard = ({
  card,
  children,
}: {
  readonly card?: ReactNode;
  readonly children: ReactElement;
}) =>
  card ? (
    <HoverCard className="menu" side="left" align="start" trigger={children}>
      {card}
    </HoverCard>
  ) : (
    children
  );

/** Several items of which one holds. */
export function MenuChoice({ value, onChange, options }: MenuChoiceProps) {
  const { parts, choose } = useMenuKind();
  return (
    <parts.RadioGroup value={value}>
      {options.map((option) => (
        <WithCard key={option.value} card={option.card}>
          <parts.RadioItem
            className={classes('menu-item', option.disabled && 'is-disabled')}
            value={option.value}
            disabled={option.disabled}
            onSelect={() => choose(() => onChange(option.value))}
          >
            {option.label}
            {option.end !== undefined && <span className="end">{option.end}</span>}
            {option.value === value && <Icon of={Check} size={14} className="icon-check" />}
          </parts.RadioItem>
        </WithCard>
      ))}
    </parts.RadioGroup>
  );
}

export function MenuLabel({ children }: { readonly children: ReactNode }) {
  const { parts } = useMenuKind();
  return <parts.Label className="menu-label">{children}</parts.Label>;
}

export function MenuSeparator() {
  const { parts } = useMenuKind();
  return <parts.Separator className="menu-sep" />;
}
