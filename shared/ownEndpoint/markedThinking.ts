const BEGIN = '<think>';
const END = '</think>';

/** How much of the end of a text may be the beginning of the mark. */
function openEnd(text: string, mark: string): number {
  for (let length = mark.length - 1; length > 0; length -= 1) {
    if (text.endsWith(mark.slice(0, length))) return length;
  }
  return 0;
}

/**
 * Some endpoints put what a model thinks between marks at the beginning of its answer. Tells the one
 * from the other, though the marks may come in pieces.
 */
export function createThinkingReader(): (piece: string) => { content: string; reasoning: string } {
  let state: 'beginning' | 'thinking' | 'answering' = 'beginning';
  let held = '';
  return (piece) => {
    const text = held + piece;
    held = '';
    if (state === 'beginning') {
      const begun = text.trimStart();
      if (begun.length < BEGIN.length && BEGIN.startsWith(begun)) {
        held = text;
        return { content: '', reasoning: '' };
      }
      state = begun.startsWith(BEGIN) ? 'thinking' : 'answering';
      if (state === 'thinking') return readThinking(begun.slice(BEGIN.length));
    }
    return state === 'thinking' ? readThinking(text) : { content: text, reasoning: '' };
  };

  function readThinking(text: string) {
    const end = text.indexOf(END);
    if (end >= 0) {
      state = 'answering';
      return { content: text.slice(end + END.length).trimStart(), reasoning: text.slice(0, end) };
    }
    const known = text.length - openEnd(text, END);
    held = text.slice(known);
    return { content: '', reasoning: text.slice(0, known) };
  }
}

/** A whole answer without it. The first mark may be missing: some endpoints put it into the question. */
export function withoutThinking(answer: string): string {
  const isOpened = !answer.includes(END) || answer.trimStart().startsWith(BEGIN);
  return createThinkingReader()(isOpened ? answer : BEGIN + answer).content;
}
