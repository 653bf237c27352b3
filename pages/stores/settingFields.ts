import { clamp } from '../../shared/numbers';

/** How one setting is kept as a text, and what may come back from it. */
export interface SettingField<Value> {
  readonly fallback: Value;
  /** The stored text as a value; nothing when it is no good. */
  readonly parse: (text: string) => Value | undefined;
  /** Brings a new value into the range that the setting allows. */
  readonly clean: (value: Value) => Value;
}

const asIs = <Value>(value: Value): Value => value;

export const choice = <const V extends string>(
  values: readonly V[],
  fallback: NoInfer<V>,
): SettingField<V> => ({
  fallback,
  parse: (text) => values.find((value) => value === text),
  clean: asIs,
});

export const flag = (fallback: boolean): SettingField<boolean> => ({
  fallback,
  parse: (text) => (text === 'true' ? true : text === 'false' ? false : undefined),
  clean: asIs,
});

export const range = (
  { min, max }: { readonly min: number; readonly max: number },
  fallback: number,
): SettingField<number> => ({
  fallback,
  parse: (text) => {
    const value = Number(text);
    return Number.isFinite(value) && value > 0 ? clamp(value, min, max) : undefined;
  },
  clean: (value) => clamp(value, min, max),
});
