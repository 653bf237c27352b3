import { parseJson } from './jsonValues';

const TEXT_IN_JSON = /"(?:[^"\\]|\\[\s\S])*(?:"|\\?$)/g;

/** Some models write the lines of a chapter into their JSON as they stand, which then is none. */
export function withLinesEscaped(json: string): string {
  if (parseJson(json) !== undefined) return json;
  const mended = json.replace(TEXT_IN_JSON, (text) =>
    text.replace(/[\n\r\t]/g, (sign) => JSON.stringify(sign).slice(1, -1)),
  );
  return parseJson(mended) === undefined ? json : mended;
}
