import letters from 'opencc-js/dict/TSCharacters';

/** Each letter of Taiwan or Hong Kong with the one that stands for it elsewhere: "亂 乱|…". */
function readLetters() {
  const plain = new Map(
    letters.split('|').map((pair): [string, string] => {
      const [traditional = '', one = ''] = pair.split(' ');
      return [traditional, one];
    }),
  );
  return { plain, traditional: new RegExp(`[${[...plain.keys()].join('')}]`, 'gu') };
}

/** They are many: the program starts without them. */
let known: ReturnType<typeof readLetters> | undefined;

/** For what is only compared: an author who puts a work into other letters has changed nothing in it. */
export function inOneWriting(text: string): string {
  known ??= readLetters();
  const { plain, traditional } = known;
  return text.replace(traditional, (letter) => plain.get(letter) ?? letter);
}
