import { isFilledText, type JsonRecord } from '../../../shared/jsonValues';

/** The input of a tool, as the model is told of it. */
export const objectSchema = (properties: JsonRecord, required: readonly string[] = []) => ({
  type: 'object',
  properties,
  required,
});

/** The same, for a tool that takes nothing beyond what it names. */
export const closedSchema = (...form: Parameters<typeof objectSchema>) => ({
  ...objectSchema(...form),
  additionalProperties: false,
});

export const textField = (more: JsonRecord = {}) => ({ type: 'string', ...more });

/** The length counts as given, white space included. */
export function requiredText(args: JsonRecord, name: string, limit: number): string {
  const value = args[name];
  if (!isFilledText(value) || value.length > limit) {
    throw new Error(`${name} 必须为非空文本，最多 ${limit} 字符`);
  }
  return value.trim();
}
