/** Orders texts alike on every machine, whatever its language. */
export const byCodeUnits = (left: string, right: string): number =>
  Number(left > right) - Number(left < right);
