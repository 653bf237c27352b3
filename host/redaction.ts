const SECRET_NAMES = 'api_key|api-key|apikey|authorization|bearer|token|password';
const TEXT_VALUE = '"(?:[^"\\\\]|\\\\.)*"';

/** In this order: each rule leaves marks that the later ones may not take for secrets. */
const rules: readonly (readonly [RegExp, string])[] = [
  [/\bsk-[A-Za-z0-9_-]{12,}/g, 'sk-***'],
  [new RegExp(`(?<![a-z0-9])(${SECRET_NAMES})(["'\\s:=]+)[a-z0-9._~+/=-]{8,}`, 'gi'), '$1$2***'],
  [new RegExp(`("key"\\s*:\\s*)${TEXT_VALUE}`, 'gi'), '$1"***"'],
  [new RegExp(`("[^"]*(?:${SECRET_NAMES})"\\s*:\\s*)${TEXT_VALUE}`, 'gi'), '$1"***"'],
];

export const redact = (text: string): string =>
  rules.reduce((cleaned, [pattern, mark]) => cleaned.replace(pattern, mark), text);

// biome-ignore lint/suspicious/noControlCharactersInRegex: the escape character begins a colour code.
const COLOUR_CODES = /\u001b\[[\d;]*m/g;

/** Output of a program as it may be kept: without secrets and colour codes, and not too long. */
export function truncateLog(text: string, maxLength = 2400): string {
  const cleaned = redact(text).replace(COLOUR_CODES, '').trim();
  return cleaned.length > maxLength ? `${cleaned.slice(0, maxLength)}\n...` : cleaned;
}
