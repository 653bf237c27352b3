import { Check, ChevronDown, type LucideIcon } from 'lucide-react';
import { RadioGroup, Select as RadixSelect, Slider as RadixSlider } from 'radix-ui';
import type { CSSProperties, ReactNode } from 'react';
import { classes } from './classes';
import { Icon } from './Icon';

export interface Option<V extends string> {
  readonly value: V;
  readonly label: ReactNode;
  readonly icon?: LucideIcon;
  readonly disabled?: boolean;
}

interface ChoiceProps<V extends string> {
  readonly value: V;
  readonly onChange: (value: V) => void;
  readonly options: readonly Option<V>[];
  /** Its name for those who do not see the words beside it. */
  readonly label: string;
  readonly disabled?: boolean;
}

const isOneOf = <V extends string>(options: readonly Option<V>[], value: string): value is V =>
  options.some((option) => option.value === value);

/** A few short options side by side; one of them always holds. */
export function Segmented<V extends string>({
  value,
  onChange,
  options,
  label,
  disabled,
}: ChoiceProps<V>) {
  return (
    <RadioGroup.Root
      className="segmented"
      orientation="horizontal"
      value={value}
      onValueChange={(next) => isOneOf(options, next) && onChange(next)}
      aria-label={label}
      disabled={disabled}
    >
      {options.map((option) => (
        <RadioGroup.Item key={option.value} value={option.value} disabled={option.disabled}>
          {option.icon && <Icon of={option.icon} size={14} />}
          {option.label}
        </RadioGroup.Item>
      ))}
    </RadioGroup.Root>
  );
}

/** A drop-down list. */
export function Select<V extends string>({
  value,
  onChange,
  options,
  label,
  disabled,
  className,
}: ChoiceProps<V> & { readonly className?: string }) {
  return (
    <RadixSelect.Root
      value={value}
      onValueChange={(next) => isOneOf(options, next) && onChange(next)}
      disabled={disabled}
    >
      <RadixSelect.Trigger className={classes('select', className)} aria-label={label}>
        <RadixSelect.Value />
        <Icon of={ChevronDown} size={14} />
      </RadixSelect.Trigger>
      <RadixSelect.Portal>
        <RadixSelect.Content
          className="menu menu-select"
          position="popper"
          sideOffset={4}
          collisionPadding={8}
        >
          <RadixSelect.Viewport>
            {options.map((option) => (
              <RadixSelect.Item
                key={option.value}
                className="menu-item"
                value={option.value}
                disabled={option.disabled}
              >
                {option.icon && <Icon of={option.icon} />}
                <RadixSelect.ItemText>{option.label}</RadixSelect.ItemText>
                <RadixSelect.ItemIndicator className="icon-check">
                  <Icon of={Check} size={14} />
                </RadixSelect.ItemIndicator>
              </RadixSelect.Item>
            ))}
          </RadixSelect.Viewport>
        </RadixSelect.Content>
      </RadixSelect.Portal>
    </RadixSelect.Root>
  );
}

export function Slider({
  value,
  onChange,
  min,
  max,
  step,
  label,
}: {
  readonly value: number;
  readonly onChange: (value: number) => void;
  readonly min: number;
  readonly max: number;
  readonly step: number;
  readonly label: string;
}) {
  const share = `${((value - min) / (max - min)) * 100}%`;
  return (
    <RadixSlider.Root
      className="slider"
      style={{ '--at': share } as CSSProperties}
      value={[value]}
      onValueChange={([next]) => next !== undefined && onChange(next)}
      min={min}
      max={max}
      step={step}
    >
      <RadixSlider.Track className="slider-track" />
      <RadixSlider.Thumb className="slider-thumb" aria-label={label} />
    </RadixSlider.Root>
  );
}
