import type Protocol from 'devtools-protocol';

export type Header = Protocol.Fetch.HeaderEntry;

/**
 * Where a frame leads to another program, the browser asks a question that nobody sees in a window of
 * ours, and that takes all its keys. Such an address never becomes a request that one could refuse.
 */
const PAGES_ONLY: Header = {
  name: 'Content-Security-Policy',
  value: 'frame-src http: https: about: data: blob:; object-src http: https: about: data: blob:',
};

const isNamed =
  (pattern: RegExp) =>
  ({ name }: Header) =>
    pattern.test(name);

/** The policy above would end such a redirect too, and the browser with it: its answer is held here. */
export const leadsToProgram = (headers: readonly Header[], from: string): boolean =>
  headers
    .filter(isNamed(/^location$/i))
    .some(
      ({ value }) => URL.canParse(value, from) && !/^https?:/.test(new URL(value, from).protocol),
    );

/** A site may refuse to be framed; in a tab the frame is the window of a browser. */
const withoutFrameRefusal = (headers: readonly Header[]): readonly Header[] =>
  headers
    .filter(({ name }) => !/^x-frame-options$/i.test(name))
    .map(({ name, value }) => ({
      name,
      value: /^content-security-policy$/i.test(name)
        ? value
            .split(';')
            .filter((rule) => !/^\s*frame-ancestors\b/i.test(rule))
            .join(';')
        : value,
    }));

const isSame = (a: readonly Header[], b: typeof a) =>
  a.length === b.length && a.every(({ value }, index) => value === b[index]?.value);

/** Without a proper type, the browser looks at the content for itself. */
const isOtherThanPage = (type: string) =>
  /^\s*[\w.+-]+\/[\w.+-]+/.test(type) && !/html|xml|unknown/i.test(type);

function mayHoldFrames(headers: readonly Header[]): boolean {
  const isDownload = headers
    .filter(isNamed(/^content-disposition$/i))
    .some(({ value }) => /^\s*attachment\s*(?:;|$)/i.test(value));
  const types = headers.filter(isNamed(/^content-type$/i));
  return !isDownload && !(types.length > 0 && types.every(({ value }) => isOtherThanPage(value)));
}

/**
 * What a frame is to get instead of the headers that came for it, if anything. Only what a tab opens is
 * shown against its will.
 */
export function headersForFrame(
  headers: readonly Header[],
  isTab: boolean,
): readonly Header[] | undefined {
  const open = isTab ? withoutFrameRefusal(headers) : headers;
  if (mayHoldFrames(headers)) return [...open, PAGES_ONLY];
  return isSame(open, headers) ? undefined : open;
}
