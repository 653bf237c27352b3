import type { Element, ElementContent, Root } from 'hast';

const APOSTROPHE = /(?<=[A-Za-zÀ-ÿ])(’)(?=[A-Za-zÀ-ÿ])/;

const sign: Element = {
  type: 'element',
  tagName: 'span',
  properties: { className: ['latin-sign'] },
  children: [{ type: 'text', value: '’' }],
};

/** Chinese fonts draw the apostrophe of "don’t" as wide as a Chinese sign: it takes a Latin one. */
export function latinApostrophes(node: Root | Element): void {
  node.children = (node.children as ElementContent[]).flatMap((child): ElementContent[] => {
    if (child.type === 'element' && child.tagName !== 'code') latinApostrophes(child);
    if (child.type !== 'text') return [child];
    return child.value
      .split(APOSTROPHE)
      .map((value, index) => (index % 2 === 1 ? sign : { type: 'text', value }));
  });
}
