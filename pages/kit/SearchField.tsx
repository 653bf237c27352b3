import { Search, X } from 'lucide-react';
import { type Ref, useState } from 'react';
import { IconButton } from './Button';
import { Icon } from './Icon';

/**
 * A field that narrows a list. The letters of a word that an input method still composes are seen in
 * the field, and find nothing yet.
 */
export function SearchField({
  label,
  placeholder = label,
  value,
  onChange,
  clearTitle,
  className = 'field',
  field,
}: {
  readonly label: string;
  readonly placeholder?: string;
  readonly value: string;
  readonly onChange: (value: string) => void;
  /** Names the button that empties the field, where there is one. */
  readonly clearTitle?: string;
  readonly className?: string;
  readonly field?: Ref<HTMLInputElement>;
}) {
  const [composed, setComposed] = useState<string>();
  return (
    <label className={className}>
      <Icon of={Search} />
      <input
        ref={field}
        aria-label={label}
        placeholder={placeholder}
        autoComplete="off"
        value={composed ?? value}
        onChange={({ target, nativeEvent }) => {
          if ((nativeEvent as InputEvent).isComposing) setComposed(target.value);
          else onChange(target.value);
        }}
        onCompositionEnd={({ currentTarget }) => {
          setComposed(undefined);
          onChange(currentTarget.value);
        }}
      />
      {clearTitle && value && (
        <IconButton icon={X} title={clearTitle} isSmall onClick={() => onChange('')} />
      )}
    </label>
  );
}
