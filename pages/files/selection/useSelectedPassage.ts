import { type RefObject, useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { clamp } from '../../../shared/numbers';
import { editableText } from '../editor/sourceForm';
import { type LineRange, locateSelectionLines, occurrences } from './selectedLines';
import { GAP, measureTextareaCaret, type PlaceBeside } from './textareaCaret';

/** What the author has selected, and where the toolbar for it can stand. */
export interface SelectedPassage extends PlaceBeside {
  readonly content: string;
  /** Absent where the text has marks that the selection lacks. */
  readonly range?: LineRange;
}

interface Selected {
  /** Where the document shows it; a text area does so by itself. */
  readonly range?: Range;
  readonly text: string;
  /** About where it stands in the source. */
  readonly placeIn: (source: string) => number;
  readonly place: PlaceBeside;
}

/** What was proposed last, and where it stood in the source by then. */
interface Proposed extends PlaceBeside {
  readonly content: string;
  readonly text: string;
  readonly at: number;
}

/** As the style sheet of the toolbar names it. */
const HIGHLIGHT = 'selected-passage';

/** The selection in the rich editor; the toolbar stands at its middle. */
function selectedIn(viewer: HTMLElement): Selected | undefined {
  const selection = document.getSelection();
  const range = selection && selection.rangeCount > 0 ? selection.getRangeAt(0) : undefined;
  if (!range || range.collapsed || !viewer.contains(range.commonAncestorContainer))
    return undefined;
  const text = selection?.toString() ?? '';
  const box = range.getBoundingClientRect();
  if (!text.trim() || (box.width === 0 && box.height === 0)) return undefined;
  const before = document.createRange();
  before.setStart(viewer, 0);
  before.setEnd(range.startContainer, range.startOffset);
  const frame = viewer.getBoundingClientRect();
  return {
    range,
    text,
    placeIn: (source) => {
      // The page shows the text without its marks: the same occurrence is meant, not the same place.
      const shown = before.toString();
      const earlier = occurrences(shown, text.replaceAll('\n', '')).length;
      return occurrences(source, text)[earlier] ?? shown.length;
    },
    place: {
      left: box.left - frame.left + box.width / 2,
      top: box.bottom - frame.top + GAP,
      above: box.top - frame.top - GAP,
    },
  };
}

/** Follows what the author selects in a document that may be edited. */
export function useSelectedPassage({
  viewer,
  text,
  isEditable,
  isRich,
}: {
  readonly viewer: RefObject<HTMLElement | null>;
  readonly text: string;
  readonly isEditable: boolean;
  readonly isRich: boolean;
}) {
  const [proposed, setProposed] = useState<Proposed>();
  // While a comment is written the author may go on with the text.
  const passage = useMemo((): SelectedPassage | undefined => {
    if (!proposed) return undefined;
    const { text: selected, at, ...shown } = proposed;
    return { ...shown, range: locateSelectionLines(editableText(text), selected, at) };
  }, [proposed, text]);
  /** Whether a comment on the passage was begun. It stays until that is sent or given up. */
  const isCommented = useRef(false);
  const highlight = useRef<Highlight>(undefined);
  const hide = useCallback(() => {
    isCommented.current = false;
    CSS.highlights.delete(HIGHLIGHT);
    setProposed(undefined);
  }, []);
  useEffect(() => hide, [hide]);
  const hideUncommented = useCallback(() => {
    if (!isCommented.current) hide();
  }, [hide]);
  const noteComment = useCallback((comment: string) => {
    isCommented.current = comment.trim() !== '';
    // Until the comment takes the focus the browser itself shows the selection.
    if (highlight.current) CSS.highlights.set(HIGHLIGHT, highlight.current);
  }, []);

  const propose = useCallback(
    (selected: Selected | undefined) => {
      if (isCommented.current) return;
      const content = selected?.text.trim();
      if (!selected || !content || !isEditable || !viewer.current) {
        hide();
        return;
      }
      CSS.highlights.delete(HIGHLIGHT);
      highlight.current = selected.range && new Highlight(selected.range.cloneRange());
      setProposed({
        content,
        text: selected.text,
        at: selected.placeIn(editableText(text)),
        ...selected.place,
        left: clamp(selected.place.left, 112, viewer.current.clientWidth - 112),
      });
    },
    [viewer, text, isEditable, hide],
  );

  useEffect(() => {
    const element = viewer.current;
    if (!element || !isRich) return;
    const release = ({ target }: Event) => {
      if (target instanceof Element && target.closest('.select-bar')) return;
      propose(selectedIn(element));
    };
    // The text takes the place of the tree a moment after the click that hid it.
    const moved = (event: Event) => {
      const isText = event.target instanceof Element && event.target.matches('.prose');
      if (isText && selectedIn(element)) release(event);
    };
    element.addEventListener('mouseup', release);
    element.addEventListener('keyup', release);
    element.addEventListener('transitionend', moved);
    return () => {
      element.removeEventListener('transitionend', moved);
      element.removeEventListener('mouseup', release);
      element.removeEventListener('keyup', release);
    };
  }, [viewer, isRich, propose]);

  /** For the text area, whose selection the document does not know. */
  const selectInArea = useCallback(
    (area: HTMLTextAreaElement) => {
      const { selectionStart: start, selectionEnd: end } = area;
      propose(
        start === end || !viewer.current
          ? undefined
          : {
              text: area.value.slice(start, end),
              placeIn: () => start,
              place: measureTextareaCaret(area, end, viewer.current, start),
            },
      );
    },
    [viewer, propose],
  );

  return { passage, hide, hideUncommented, noteComment, selectInArea };
}
