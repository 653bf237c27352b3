import type { Code, Construct, Extension, State, TokenizeContext } from 'micromark-util-types';

/** Each sign is compared with all that stand before it in its paragraph. A script has some hundreds there. */
const MOST_SIGNS = 3000;

const counts = new WeakMap<TokenizeContext, number>();

const sign: Construct = {
  name: 'countedSign',
  tokenize(effects, ok, nok) {
    const count = (counts.get(this) ?? 0) + 1;
    counts.set(this, count);
    const read = (code: Code): State | undefined => {
      // The code of a line's end.
      if (code === null || code < -2) {
        effects.exit('data');
        return ok(code);
      }
      effects.consume(code);
      return read;
    };
    return (code) => {
      if (count <= MOST_SIGNS) return nok(code);
      effects.enter('data');
      return read(code);
    };
  },
};

/** A model that is caught in a loop writes one sign without end: what stands behind thousands is text. */
export const countedSigns: Extension = {
  text: Object.fromEntries(Array.from('*_~[]', (letter) => [letter.charCodeAt(0), sign])),
};
