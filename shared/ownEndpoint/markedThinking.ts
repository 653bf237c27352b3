const BEGIN = '<think>';
const END = '</think>';

/** Models whose last answer had only the second mark: their endpoints put the first one into the question. */
const unopened = new Set<string>();

/** How much of the end of a text may be the beginning of the mark. */
function openEnd(text: string, mark: string): number {
  for (let length = mark.length - 1; length > 0; length -= 1) {
    if (text.endsWith(mark.slice(0, length))) return length;
  }
  return 0;
}

interface ReadPiece {
  readonly content: string;
  readonly reasoning: string;
  /** What was taken for the answer until now was thinking as well. */
  readonly was_thinking?: boolean;
}

/**
 * Some endpoints put what a model thinks between marks at the beginning of its answer, or leave out the first of
 * them. Tells the one from the other, though the marks may come in pieces.
 */
export function createThinkingReader(model = '') {
  let state: 'beginning' | 'thinking' | 'perhaps thinking' | 'perhaps answering' | 'answering' =
    'beginning';
  let held = '';
  /** What was told without a mark. */
  let told = '';
  /** Nothing but blank lines has come behind the last mark. */
  let isBlank = false;

  /** `isKnown` where the model's thinking comes apart from its answer. */
  function read(piece: string, isKnown: boolean): ReadPiece {
    let text = held + piece;
    held = '';
    if (state === 'beginning') {
      const begun = text.trimStart();
      if (begun.length < BEGIN.length && BEGIN.startsWith(begun)) {
        held = text;
        return { content: '', reasoning: '' };
      }
      if (begun.startsWith(BEGIN)) {
        state = 'thinking';
        text = begun.slice(BEGIN.length);
      } else if (isKnown) state = 'answering';
      else state = unopened.has(model) ? 'perhaps thinking' : 'perhaps answering';
    }
    if (state === 'answering') {
      if (isBlank) text = text.trimStart();
      isBlank &&= text === '';
      return { content: text, reasoning: '' };
    }
    const end = text.indexOf(END);
    if (end >= 0) {
      const was_thinking = state === 'perhaps answering' && told !== '';
      if (state !== 'thinking') unopened.add(model);
      state = 'answering';
      const content = text.slice(end + END.length).trimStart();
      isBlank = content === '';
      return { content, reasoning: text.slice(0, end), ...(was_thinking && { was_thinking }) };
    }
    const known = text.length - openEnd(text, END);
    held = text.slice(known);
    text = text.slice(0, known);
    if (state !== 'thinking') told += text;
    return state === 'perhaps answering'
      ? { content: text, reasoning: '' }
      : { content: '', reasoning: text };
  }

  /** What is left to say where the answer ends or calls a tool: without any mark, all of it was the answer. */
  function finish(isCutShort: boolean): string {
    const isGuessed = state === 'perhaps thinking';
    const isAnswer = state !== 'thinking' && !(isGuessed && isCutShort);
    const rest = (isGuessed ? told : '') + held;
    if (isGuessed && isAnswer) unopened.delete(model);
    state = 'answering';
    held = '';
    return isAnswer && rest.trim() ? rest : '';
  }
  return { read, finish };
}

/** A whole answer without it. */
export function withoutThinking(answer: string): string {
  const { read, finish } = createThinkingReader();
  return read(answer, false).content + finish(false);
}
