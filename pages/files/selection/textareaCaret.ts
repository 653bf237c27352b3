const COPIED = [
  'borderTopWidth',
  'borderRightWidth',
  'borderBottomWidth',
  'borderLeftWidth',
  'boxSizing',
  'fontFamily',
  'fontSize',
  'fontStyle',
  'fontWeight',
  'letterSpacing',
  'lineHeight',
  'paddingTop',
  'paddingRight',
  'paddingBottom',
  'paddingLeft',
  'tabSize',
  'textTransform',
  'wordSpacing',
] as const;

export interface Point {
  readonly left: number;
  readonly top: number;
}

/**
 * The place just below a letter of a text area, in the container. A text area does not tell where its
 * letters stand, so a copy of it is measured.
 */
export function measureTextareaCaret(
  area: HTMLTextAreaElement,
  offset: number,
  container: HTMLElement,
): Point {
  const computed = getComputedStyle(area);
  const mirror = document.createElement('div');
  for (const property of COPIED) mirror.style[property] = computed[property];
  Object.assign(mirror.style, {
    position: 'absolute',
    top: '0',
    left: '-9999px',
    width: `${area.clientWidth}px`,
    visibility: 'hidden',
    whiteSpace: 'pre-wrap',
    overflowWrap: 'break-word',
  });
  const marker = document.createElement('span');
  marker.textContent = area.value[offset] ?? '.';
  mirror.append(area.value.slice(0, offset), marker);
  document.body.append(mirror);
  const { offsetLeft, offsetTop } = marker;
  mirror.remove();

  const place = area.getBoundingClientRect();
  const frame = container.getBoundingClientRect();
  const lineHeight = Number.parseFloat(computed.lineHeight) || 24;
  return {
    left: place.left - frame.left + offsetLeft - area.scrollLeft,
    top: place.top - frame.top + offsetTop - area.scrollTop + lineHeight + 8,
  };
}
