const BEFORE = '--- before';
const AFTER = '+++ after';

const marked = (sign: string, text: string): string[] =>
  text === '' ? [] : [sign + text.replaceAll('\n', `\n${sign}`)];

/** The whole old text, then the whole new one; none when they are equal. */
export const diffText = (before = '', after = ''): string | undefined =>
  before === after
    ? undefined
    : [BEFORE, AFTER, ...marked('-', before), ...marked('+', after)].join('\n');

export function previousContentFromDiff(diff: string | undefined): string | undefined {
  const [before, after, ...lines] = diff?.split('\n') ?? [];
  if (before !== BEFORE || after !== AFTER) return undefined;
  return lines
    .filter((line) => line.startsWith('-'))
    .map((line) => line.slice(1))
    .join('\n');
}
