import type { CSSProperties } from 'react';

/** Hands a faction's colour to the rules of a style sheet. */
export const colored = (color: string | undefined) => ({ '--c': color }) as CSSProperties;
