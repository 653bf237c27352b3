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

/** Where something can stand beside a passage. */
export interface PlaceBeside {
  readonly left: number;
  /** Just below the passage. */
  readonly top: number;
  /** Just above it: there it has to end. */
  readonly above: number;
}

export const GAP = 8;

/**
 * The place beside a letter of a text area, or beside the passage up to it, in the container. A text
 * area does not tell where its letters stand, so a copy of it is measured.
 */
export function measureTextareaCaret(
  area: HTMLTextAreaElement,
  offset: number,
  container: HTMLElement,
  start = offset,
): PlaceBeside {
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
  const passage = document.createElement('span');
  passage.textContent = area.value.slice(start, offset);
  const marker = document.createElement('span');
  marker.textContent = area.value[offset] ?? '.';
  mirror.append(area.value.slice(0, start), passage, marker);
  document.body.append(mirror);
  const { offsetLeft, offsetTop } = marker;
  const { offsetTop: passageTop } = passage;
  mirror.remove();

  const place = area.getBoundingClientRect();
  const frame = container.getBoundingClientRect();
  const lineHeight = Number.parseFloat(computed.lineHeight) || 24;
  const top = place.top - frame.top - area.scrollTop;
  return {
    left: place.left - frame.left + offsetLeft - area.scrollLeft,
    top: top + offsetTop + lineHeight + GAP,
    above: top + passageTop - GAP,
  };
}
