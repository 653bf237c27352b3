import { htmlFlow, htmlText } from 'micromark-core-commonmark';
import type { Code, Construct, Extension, State } from 'micromark-util-types';
import { BLOCK_START, TAG_START } from './htmlTags';

/** Looks as far ahead as it takes to know a tag. */
const tagStart = (form: RegExp): Construct => ({
  partial: true,
  tokenize(effects, ok, nok) {
    let start = '';
    const read = (code: Code): State | undefined => {
      // The end of a line has a code below zero, and so has a tab.
      start += String.fromCharCode(Math.max(code ?? 0, 0x20));
      const isTag = form.test(start);
      if (isTag || !/^<[!/]?[\w-]*$/.test(start)) {
        effects.exit('data');
        return isTag ? ok(code) : nok(code);
      }
      effects.consume(code);
      return read;
    };
    return (code) => {
      effects.enter('data');
      return read(code);
    };
  },
});

const onlyTags = (html: Construct, form: RegExp): Construct => ({
  ...html,
  name: `${html.name}Tags`,
  tokenize(effects, ok, nok) {
    return effects.check(tagStart(form), html.tokenize.call(this, effects, ok, nok), nok);
  },
});

const LESS_THAN = 60;

/** 恭喜获得<SSS>级装备: what only looks like a tag stands there as it was written. */
export const bracketedWords: Extension = {
  disable: { null: ['htmlFlow', 'htmlText'] },
  flow: { [LESS_THAN]: onlyTags(htmlFlow, BLOCK_START) },
  text: { [LESS_THAN]: onlyTags(htmlText, TAG_START) },
};
