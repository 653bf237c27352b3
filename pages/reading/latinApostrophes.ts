import type { Element, ElementContent, Root, Text } from 'hast';

const APOSTROPHE = /(?<=[A-Za-zÀ-ÿ])’(?=[A-Za-zÀ-ÿ])/;

const asText = (value: string): Text => ({ type: 'text', value });

const sign: Element = {
  type: 'element',
  tagName: 'span',
  properties: { className: ['latin-sign'] },
  children: [asText('’')],
};

function setApart(node: Root | Element): void {
  node.children = (node.children as ElementContent[]).flatMap((child): ElementContent[] => {
    if (child.type === 'element' && child.tagName !== 'code') setApart(child);
    if (child.type !== 'text' || !APOSTROPHE.test(child.value)) return [child];
    return child.value
      .split(APOSTROPHE)
      .flatMap((piece, index) => (index > 0 ? [sign, asText(piece)] : [asText(piece)]));
  });
}

/** Chinese fonts draw the apostrophe of "don’t" as wide as a Chinese sign: it takes a Latin one. */
export const latinApostrophes = () => setApart;
