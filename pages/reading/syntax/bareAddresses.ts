import { gfmAutolinkLiteral } from 'micromark-extension-gfm-autolink-literal';
import type { Code, Construct, Extension, State } from 'micromark-util-types';

/** The punctuation of a Chinese sentence. In an address a browser writes it in other signs. */
const SENTENCE = /[—‘-”…\u3000-\u303f\uff01-\uff65].*/s;
/** What stands behind an address belongs to the text around it, as does a bracket that it has not opened. */
const TEXT_BEHIND = /(?:[!"'*,.:;?\]_~]|(?<!\([^()]*)\))+$/;
/** Far more than an address takes. Markdown reads a row of dots behind one anew for each of them. */
const MOST_STEPS = 10_000;

const withoutSentence = (address: string): string =>
  SENTENCE.test(address) ? address.replace(SENTENCE, '').replace(TEXT_BEHIND, '') : address;

/** Where no blanks stand between words, an address may follow any of them. */
const isChinese = (code: Code): boolean => code !== null && code > 0x2000;

/** Looks how far Markdown would take the address, and reads it to the end of its sentence. */
const inSentence = (address: Construct): Construct => ({
  ...address,
  name: `${address.name}InSentence`,
  previous(code) {
    return isChinese(code) || !address.previous || address.previous.call(this, code);
  },
  tokenize(effects, ok, nok) {
    const start = this.now();
    const context = isChinese(this.previous)
      ? Object.create(this, { previous: { value: null } })
      : this;
    let left = 0;
    const whole: Construct = {
      partial: true,
      tokenize: (ahead, found, none) => {
        let steps = 0;
        let isOver = false;
        const last =
          (state: State): State =>
          (code) => {
            isOver = true;
            return state(code);
          };
        const end = last((code) => {
          left = withoutSentence(this.sliceSerialize({ start, end: this.now() })).length;
          return found(code);
        });
        // No further than its sentence: a line may hold thousands of addresses.
        const follow =
          (state: State): State =>
          (code) => {
            const { offset } = this.now();
            steps += 1;
            const next = state(code);
            if (isOver || !next) return next;
            const isRead = this.now().offset > offset;
            const isPast = steps > MOST_STEPS || SENTENCE.test(String.fromCharCode(code ?? 0));
            return isRead && isPast ? end : follow(next);
          };
        return follow(address.tokenize.call(context, ahead, end, last(none)));
      },
    };
    const kind = address.name === 'wwwAutolink' ? 'literalAutolinkWww' : 'literalAutolinkHttp';
    const read: State = (code) => {
      if (left === 0) {
        effects.exit(kind);
        effects.exit('literalAutolink');
        return ok(code);
      }
      left -= 1;
      effects.consume(code);
      return read;
    };
    const begin: State = (code) => {
      effects.enter('literalAutolink');
      effects.enter(kind);
      return read(code);
    };
    return effects.check(whole, begin, nok);
  },
});

const { text = {} } = gfmAutolinkLiteral();

const readersOf = (letter: string): [number, Construct[]] => {
  const code = letter.charCodeAt(0);
  const known = [text[code] ?? []].flat().filter(({ name }) => name !== 'emailAutolink');
  return [code, known.map(inSentence)];
};

/** 见https://example.com/abc，然后再看。 Only the address is a link, and not the sentence behind it. */
export const bareAddresses: Extension = {
  disable: { null: ['protocolAutolink', 'wwwAutolink'] },
  text: Object.fromEntries(Array.from('HhWw', readersOf)),
};
