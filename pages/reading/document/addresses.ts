/** What the author typed as an address of the web, or nothing when it is none. */
export function normalizeWebUrl(text: string): string {
  const typed = text.trim();
  if (!typed) return '';
  // What follows the colon of "localhost:3000" is a port.
  const hasScheme = /^[a-z][a-z\d+.-]*:(?!\d)/i.test(typed);
  const url = URL.parse(hasScheme ? typed : `https://${typed}`);
  return url && ['http:', 'https:'].includes(url.protocol) ? url.href : '';
}

/** A reference in a document that leads out of the project, or stays in the document. */
export const isExternalUrl = (reference: string): boolean =>
  /^(?:data:|blob:|https?:|mailto:|javascript:|\/\/|#)/i.test(reference);

/**
 * The address at which a page looks for a picture. Where the page lies on this disk, "//host/图.png" would be a file of
 * another machine, and Windows signs in there to read it.
 */
export function pictureAddress(reference: string): string {
  const { href = '' } = URL.parse(reference, 'file:///') ?? {};
  const isElsewhere = /^file:\/\/(?!\/(?!\/))/.test(href);
  return isElsewhere ? href.replace(/^file:\/+/, 'https://') : reference;
}

export const isHtmlPath = (path: string): boolean => /\.html?$/i.test(path);
