import letters from 'opencc-js/dict/TSCharacters';

/** Each letter of Taiwan or Hong Kong with the one that stands for it elsewhere: "亂 乱|…". */
const LETTERS: ReadonlyMap<string, string> = new Map(
  letters.split('|').map((pair): [string, string] => {
    const [traditional = '', plain = ''] = pair.split(' ');
    return [traditional, plain];
  }),
);
const TRADITIONAL = new RegExp(`[${[...LETTERS.keys()].join('')}]`, 'gu');

/** For what is only compared: an author who puts a work into other letters has changed nothing in it. */
export const inOneWriting = (text: string): string =>
  text.replace(TRADITIONAL, (letter) => LETTERS.get(letter) ?? letter);
