import { type ChangeEvent, type CompositionEvent, useState } from 'react';

/**
 * For a field that narrows a list: the letters of a word that an input method still composes are seen
 * in the field, and find nothing yet.
 */
export function useWholeWords(value: string, onChange: (value: string) => void) {
  const [composed, setComposed] = useState<string>();
  return {
    value: composed ?? value,
    onChange({ target, nativeEvent }: ChangeEvent<HTMLInputElement>) {
      if ((nativeEvent as InputEvent).isComposing) setComposed(target.value);
      else onChange(target.value);
    },
    onCompositionEnd({ currentTarget }: CompositionEvent<HTMLInputElement>) {
      setComposed(undefined);
      onChange(currentTarget.value);
    },
  };
}
