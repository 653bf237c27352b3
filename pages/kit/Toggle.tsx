import { Check } from 'lucide-react';
import { Checkbox as RadixCheckbox, Switch as RadixSwitch } from 'radix-ui';
import { classes } from './classes';
import { Icon } from './Icon';

interface ToggleProps {
  readonly isOn: boolean;
  readonly onChange: (isOn: boolean) => void;
  readonly label: string;
  readonly disabled?: boolean;
  /** -1 in a list that is one stop for the Tab key. */
  readonly tabIndex?: number;
}

export function Switch({ isOn, onChange, label, disabled }: ToggleProps) {
  return (
    <RadixSwitch.Root
      className={classes('switch', disabled && 'is-disabled')}
      checked={isOn}
      onCheckedChange={onChange}
      aria-label={label}
      disabled={disabled}
    />
  );
}

export function Checkbox({ isOn, onChange, label, disabled, tabIndex }: ToggleProps) {
  return (
    <RadixCheckbox.Root
      className={classes('check', disabled && 'is-disabled')}
      checked={isOn}
      onCheckedChange={(next) => onChange(next === true)}
      aria-label={label}
      disabled={disabled}
      tabIndex={tabIndex}
    >
      <RadixCheckbox.Indicator asChild>
        <Icon of={Check} size={12} />
      </RadixCheckbox.Indicator>
    </RadixCheckbox.Root>
  );
}
