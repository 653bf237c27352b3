import { LoaderCircle, type LucideIcon } from 'lucide-react';
import { classes } from './classes';

export type IconSize = 12 | 14 | 15 | 16 | 20 | 24;

export interface IconProps {
  readonly of: LucideIcon;
  readonly size?: IconSize;
  readonly className?: string;
  /** What the picture says where no word beside it does. */
  readonly label?: string;
}

/** A line icon with the kit's stroke, in the colour of the text around it. */
export function Icon({ of: Drawing, size = 16, className, label }: IconProps) {
  const meaning = label ? { role: 'img', 'aria-label': label } : { 'aria-hidden': true };
  return (
    <Drawing className={classes('icon', size !== 16 && `icon-${size}`, className)} {...meaning} />
  );
}

export function Spinner({ size = 14, className, label }: Omit<IconProps, 'of'>) {
  return (
    <Icon of={LoaderCircle} size={size} className={classes('spin', className)} label={label} />
  );
}
