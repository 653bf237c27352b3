import { type RefObject, useLayoutEffect, useState } from 'react';

/** How much room a page has, and with it how much stands side by side. */
export type WidthTier = 'narrow' | 'medium' | 'wide';

const NARROW_TIER_BELOW = 560;
const MEDIUM_TIER_BELOW = 720;

export function widthTierOf(width: number): WidthTier {
  if (!(width >= NARROW_TIER_BELOW) || width === Number.POSITIVE_INFINITY) return 'narrow';
  return width < MEDIUM_TIER_BELOW ? 'medium' : 'wide';
}

const finite = (value: number) => (Number.isFinite(value) ? value : 0);

export const contentWidthOf = (client: number, left: number, right: number): number =>
  Math.max(0, finite(client) - finite(left) - finite(right));

function measure(element: HTMLElement): number {
  const { paddingLeft, paddingRight } = getComputedStyle(element);
  return contentWidthOf(
    element.clientWidth,
    Number.parseFloat(paddingLeft),
    Number.parseFloat(paddingRight),
  );
}

/** The width of an element without its padding, in pixels, and its tier. */
export function usePanelWidthTier(element: RefObject<HTMLElement | null>): {
  readonly tier: WidthTier;
  readonly width: number;
} {
  const [width, setWidth] = useState(0);
  useLayoutEffect(() => {
    const measured = element.current;
    if (!measured) return;
    const look = () => setWidth(measure(measured));
    look();
    const resizing = new ResizeObserver(look);
    resizing.observe(measured);
    return () => resizing.disconnect();
  }, [element]);
  return { tier: widthTierOf(width), width };
}
