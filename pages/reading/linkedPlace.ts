import { decoded } from '../../shared/addresses';

/** How links name a heading: its words in small letters, joined by hyphens, without their punctuation. */
const nameOf = (text: string): string =>
  text
    .trim()
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}\s_-]/gu, '')
    .replace(/\s/g, '-');

/** Of headings that say the same, the second is called "name-1", the third "name-2". */
function headingNamed(text: Element, name: string): Element | undefined {
  const counts = new Map<string, number>();
  return [...text.querySelectorAll('h1, h2, h3, h4, h5, h6')].find((heading) => {
    const own = nameOf(heading.textContent);
    const count = counts.get(own) ?? 0;
    counts.set(own, count + 1);
    return name === (count > 0 ? `${own}-${count}` : own);
  });
}

/**
 * Brings into view what a link like "#第二节" means: a heading, a footnote, or the place that a footnote
 * belongs to. Other texts on the page have their own.
 */
export function showLinkedPlace(text: Element | null, address: string): void {
  const name = address.slice(1);
  const note = text?.querySelector(`[id="${CSS.escape(name)}"]`);
  const place = note ?? (text && headingNamed(text, nameOf(decoded(name))));
  if (!text || !place) return;
  const show = () => place.scrollIntoView({ block: note ? 'center' : 'start' });
  show();
  // The click may have hidden the tree beside the text, which then takes its place and is set anew.
  const moves = text.getAnimations().map(({ finished }) => finished);
  if (moves.length > 0) Promise.all(moves).then(show, () => {});
}
