/** The author's own words begin here. */
const TASK = /^## Task Context$/m;
const UNCHANGED = '[与上一条用户消息相同，已省略]';
/** Tokens are new in every turn, in rules that stay the same. */
const TOKEN = /[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}/g;

/** The lines in which a text brings a new token; undefined when more than that is new. */
function newTokens(text: string, before = ''): string | undefined {
  if (text.replace(TOKEN, '') !== before.replace(TOKEN, '')) return undefined;
  const known = before.split('\n');
  const lines = text.split('\n').filter((line, i) => line !== known[i]);
  return lines.map((line) => `${line}\n`).join('');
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
