import type { LucideIcon } from 'lucide-react';
import type { ComponentProps } from 'react';
import { classes } from './classes';
import { Icon, type IconSize, Spinner } from './Icon';
import { Tooltip } from './Tooltip';

export interface ButtonProps extends ComponentProps<'button'> {
  /** One primary button in a view; danger for what cannot be taken back. */
  readonly tone?: 'plain' | 'primary' | 'quiet' | 'danger';
  readonly icon?: LucideIcon;
  readonly isSmall?: boolean;
  readonly isWide?: boolean;
  /** Shows that its work goes on, in the place of the icon. */
  readonly isBusy?: boolean;
}

export function Button({
  tone = 'plain',
  icon,
  isSmall,
  isWide,
  isBusy,
  className,
  children,
  ...rest
}: ButtonProps) {
  return (
    <button
      type="button"
      className={classes(
        'btn',
        tone !== 'plain' && `btn-${tone}`,
        isSmall && 'btn-small',
        isWide && 'btn-wide',
        className,
      )}
      {...rest}
    >
      {isBusy ? <Spinner /> : icon && <Icon of={icon} size={isSmall ? 14 : 16} />}
      {children}
    </button>
  );
}

export interface IconButtonProps extends Omit<ComponentProps<'button'>, 'title' | 'children'> {
  readonly icon: LucideIcon;
  /** Its name, and its tooltip; `withShortcutHint` adds the keys. */
  readonly title: string;
  readonly iconSize?: IconSize;
  readonly isSmall?: boolean;
  readonly isBusy?: boolean;
}

export function IconButton({
  icon,
  title,
  isSmall,
  iconSize = isSmall ? 14 : 16,
  isBusy,
  className,
  ...rest
}: IconButtonProps) {
  return (
    <Tooltip text={title}>
      <button
        type="button"
        aria-label={title}
        className={classes('icon-btn', isSmall && 'icon-btn-small', className)}
        {...rest}
      >
        <Icon of={icon} size={iconSize} className={isBusy ? 'spin' : undefined} />
      </button>
    </Tooltip>
  );
}
