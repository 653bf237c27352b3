import { Search } from 'lucide-react';
import type { SyntheticEvent } from 'react';
import { Icon } from './Icon';

/** A field to search with. The letters of a word that an input method still composes find nothing. */
export function SearchField({
  label,
  className,
  onSearch,
}: {
  readonly label: string;
  readonly className?: string;
  readonly onSearch: (words: string) => void;
}) {
  const search = ({ currentTarget }: SyntheticEvent<HTMLInputElement>) =>
    onSearch(currentTarget.value);
  return (
    <label className={className}>
      <Icon of={Search} />
      <input
        aria-label={label}
        placeholder={label}
        autoComplete="off"
        onChange={(event) => {
          if (!(event.nativeEvent as InputEvent).isComposing) search(event);
        }}
        onCompositionEnd={search}
      />
    </label>
  );
}
