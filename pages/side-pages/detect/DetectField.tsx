import { type RefObject, useImperativeHandle, useLayoutEffect, useRef, useState } from 'react';
import { DETECT_MIN_CHARS } from '../../../shared/detectSegments';
import style from './detect.module.css';
import type { Tone } from './verdict';

export interface Stretch {
  readonly start: number;
  readonly end: number;
}

export interface DetectFieldHandle {
  /** Selects a stretch of the text and brings it into sight. */
  readonly locate: (stretch: Stretch) => void;
  readonly scrollToTop: () => void;
}

/** Where a stretch stands on the paper, measured on the text behind the field. */
function placeOf(paper: HTMLElement, { start, end }: Stretch) {
  const text = paper.firstChild;
  if (!(text instanceof Text)) return { top: 0, height: 0 };
  const range = document.createRange();
  range.setStart(text, Math.min(start, text.length));
  range.setEnd(text, Math.min(end, text.length));
  const { top, height } = range.getBoundingClientRect();
  return { top: top - paper.getBoundingClientRect().top, height };
}

/** The text to be rated. Strokes in its margin show the verdict on each segment. */
export function DetectField({
  text,
  marks,
  onChange,
  ref,
}: {
  readonly text: string;
  readonly marks: readonly (Stretch & { readonly tone: Tone })[];
  readonly onChange: (text: string) => void;
  readonly ref: RefObject<DetectFieldHandle | null>;
}) {
  const view = useRef<HTMLDivElement>(null);
  const paper = useRef<HTMLDivElement>(null);
  const field = useRef<HTMLTextAreaElement>(null);
  const [strokes, setStrokes] = useState<readonly { top: number; height: number; tone: Tone }[]>(
    [],
  );

  useLayoutEffect(() => {
    const sheet = paper.current;
    if (!sheet) return;
    const draw = () =>
      setStrokes(marks.map((mark) => ({ ...placeOf(sheet, mark), tone: mark.tone })));
    draw();
    if (marks.length === 0) return;
    // The lines break anew with every width.
    const observer = new ResizeObserver(draw);
    observer.observe(sheet);
    return () => observer.disconnect();
  }, [marks]);

  useImperativeHandle(ref, () => ({
    locate(stretch) {
      if (!view.current || !paper.current) return;
      field.current?.focus({ preventScroll: true });
      field.current?.setSelectionRange(stretch.start, stretch.end);
      view.current.scrollTop = placeOf(paper.current, stretch).top - view.current.clientHeight / 2;
    },
    scrollToTop: () => view.current?.scrollTo({ top: 0 }),
  }));

  return (
    <div ref={view} className={style.text}>
      <div className={style.paper}>
        <div ref={paper} aria-hidden="true">{`${text}\n`}</div>
        {strokes.map(({ tone, ...place }) => (
          <i key={place.top} data-tone={tone} style={place} />
        ))}
        <textarea
          ref={field}
          aria-label="检测正文"
          placeholder={`粘贴要检测的正文，至少 ${DETECT_MIN_CHARS} 字。少于这个长度，zu的置信度会失真。`}
          spellCheck={false}
          value={text}
          onChange={(event) => onChange(event.target.value)}
        />
      </div>
    </div>
  );
}
