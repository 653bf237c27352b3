import { htmlFlow, htmlText } from 'micromark-core-commonmark';
import type { Code, Construct, Extension, State, TokenizeContext } from 'micromark-util-types';
import { BLOCK_START, TAG_START } from './htmlTags';

/** Looks as far ahead as it takes to know a tag. */
const tagStart = (isStart: (text: string) => boolean): Construct => ({
  partial: true,
  tokenize(effects, ok, nok) {
    let start = '';
    const read = (code: Code): State | undefined => {
      // The end of a line has a code below zero, and so has a tab.
      start += String.fromCharCode(Math.max(code ?? 0, 0x20));
      const isTag = isStart(start);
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

/** Where a note has no end, none behind it has one. */
const withoutEnd = new WeakSet<TokenizeContext>();

const onlyTags = (html: Construct, form: RegExp): Construct => ({
  ...html,
  name: `${html.name}Tags`,
  tokenize(effects, ok, nok) {
    const start = this.now();
    const fail: State = (code) => {
      const isNote =
        code === null && this.sliceSerialize({ start, end: this.now() }).startsWith('<!');
      if (isNote) withoutEnd.add(this);
      return nok(code);
    };
    const isStart = (text: string) =>
      form.test(text) && !(text.startsWith('<!') && withoutEnd.has(this));
    return effects.check(tagStart(isStart), html.tokenize.call(this, effects, ok, fail), nok);
  },
});

const LESS_THAN = 60;

/** 恭喜获得<SSS>级装备: what only looks like a tag stands there as it was written. */
export const bracketedWords: Extension = {
  disable: { null: ['htmlFlow', 'htmlText'] },
  flow: { [LESS_THAN]: onlyTags(htmlFlow, BLOCK_START) },
  text: { [LESS_THAN]: onlyTags(htmlText, TAG_START) },
};
