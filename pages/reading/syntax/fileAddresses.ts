import { labelEnd } from 'micromark-core-commonmark';
import type { Construct, Effects, Extension, State } from 'micromark-util-types';
import { ADDRESS } from './spokenLines';

/** Far more than a path takes. A row of brackets without end would each be read with all behind them. */
const MOST_SIGNS = 999;

const [OPEN, CLOSE, BRACKET] = [40, 41, 93];

/** What stands in brackets behind a link's words, with its blanks. */
const wholeAddress: Construct = {
  partial: true,
  tokenize(effects, ok, nok) {
    const mark: State = (code) => {
      effects.enter('resourceMarker');
      effects.consume(code);
      effects.exit('resourceMarker');
      return code === OPEN ? begin : end;
    };
    const begin: State = (code) => {
      const start = this.now();
      let depth = 0;
      const read: State = (next) => {
        if (next === CLOSE && depth === 0) {
          effects.exit('chunkString');
          effects.exit('resourceDestinationString');
          const address = this.sliceSerialize({ start, end: this.now() });
          return ADDRESS.test(address) ? mark(next) : nok(next);
        }
        const isOver = next === null || next < 0 || this.now().offset - start.offset > MOST_SIGNS;
        if (isOver) return nok(next);
        if (next === OPEN) depth += 1;
        if (next === CLOSE) depth -= 1;
        effects.consume(next);
        return read;
      };
      effects.enter('resourceDestinationString');
      effects.enter('chunkString', { contentType: 'string' });
      return read(code);
    };
    const end: State = (code) => {
      effects.exit('resource');
      return ok(code);
    };
    return (code) => {
      if (code !== OPEN) return nok(code);
      effects.enter('resource');
      return mark(code);
    };
  },
};

const fileLink: Construct = {
  ...labelEnd,
  name: 'fileLinkEnd',
  tokenize(effects, ok, nok) {
    const attempt: Effects['attempt'] = (address, found, none) =>
      effects.attempt([address, wholeAddress].flat() as Construct[], found, none);
    return labelEnd.tokenize.call(this, { ...effects, attempt }, ok, nok);
  },
};

/**
 * [第9章](正文/第09章 失火.md): in Markdown no address holds a blank, but the names of chapters do, and those of
 * pictures.
 */
export const fileAddresses: Extension = {
  disable: { null: ['labelEnd'] },
  text: { [BRACKET]: fileLink },
};
