/** The author's own words begin here. */
const TASK = /^## Task Context$/m;
const UNCHANGED = '[与上一条用户消息相同，已省略]';
/** Tokens are new in every turn, in rules that stay the same. */
const TOKEN = /[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}/g;

const STEP = 512;

/** For how many characters two texts go on alike from these places. */
function alikeFor(text: string, here: number, other: string, there: number): number {
  let length = 0;
  const piece = (whole: string, place: number) =>
    whole.slice(place + length, place + length + STEP);
  while (here + length < text.length && piece(text, here) === piece(other, there)) length += STEP;
  while (text.charCodeAt(here + length) === other.charCodeAt(there + length)) length += 1;
  return Math.min(length, text.length - here);
}

/** Where the line begins and ends that holds this place. */
function lineAround(text: string, place: number): readonly [number, number] {
  const end = text.indexOf('\n', place);
  return [text.slice(0, place).lastIndexOf('\n') + 1, end === -1 ? text.length : end];
}

/**
 * The lines in which a text brings a new token; undefined when more than that is new. Every request
 * compares the rules of all earlier messages again: nothing but the lines that differ is taken apart.
 */
function newTokens(text: string, before = ''): string | undefined {
  let fresh = '';
  let [here, there] = [0, 0];
  while (true) {
    const alike = alikeFor(text, here, before, there);
    here += alike;
    there += alike;
    if (here === text.length && there === before.length) return fresh;
    const [start, end] = lineAround(text, here);
    const [oldStart, oldEnd] = lineAround(before, there);
    const line = text.slice(start, end);
    const known = before.slice(oldStart, oldEnd);
    // Behind the last line of only one of them, the other goes on.
    if (text[end] !== before[oldEnd]) return undefined;
    if (line.replace(TOKEN, '') !== known.replace(TOKEN, '')) return undefined;
    fresh += `${line}\n`;
    [here, there] = [end, oldEnd];
  }
}

const shorten = (title: string, text: string, before?: string): string => {
  const tokens = newTokens(text, before);
  return tokens === undefined ? text : `${title}${UNCHANGED}\n${tokens}`;
};

/**
 * Every message of an author comes with all the rules of the workbench, and every request replays the
 * whole thread. Takes the author's messages in their order, and leaves out of each what the one before
 * it said word for word: all the rules, or the pieces whose heading last stood over the same text.
 * Nothing depends on what comes later, so that a request begins as the one before it and its service
 * need not read that anew.
 */
export function createRuleShortener(): (message: string) => string {
  const lastSaid = new Map<string, readonly string[]>();
  let lastRules: string | undefined;
  return (message) => {
    const end = message.search(TASK);
    if (end === -1) return message;
    const rules = message.slice(0, end);
    const said = new Map<string, string[]>();
    const pieces = rules.split(/^(?=## )/m).map((piece) => {
      const [heading = ''] = piece.split('\n', 1);
      // Two skills may both bring a piece with this heading.
      const siblings = said.get(heading) ?? [];
      said.set(heading, siblings);
      const place = siblings.push(piece) - 1;
      return shorten(`${heading} `, piece, lastSaid.get(heading)?.[place]);
    });
    const whole = shorten('', rules, lastRules);
    for (const [heading, texts] of said) lastSaid.set(heading, texts);
    lastRules = rules;
    return (whole === rules ? pieces.join('') : whole) + message.slice(end);
  };
}
