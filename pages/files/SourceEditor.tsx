import { memo, useLayoutEffect, useRef, useState } from 'react';
import { reportsTyping, typingPause } from '../stores/documents/typing';
import { editableText, inSourceForm } from './editor/sourceForm';
import { noteStep, recallSteps } from './plainTextSteps';
import { replaceText } from './replaceText';
import style from './SourceEditor.module.css';

export interface SourceEditorProps {
  /** Tells it from all others, those of other works too. */
  readonly document: string;
  readonly text: string;
  readonly label: string;
  readonly readOnly: boolean;
  readonly onChange: (text: string) => void;
  readonly onSelect?: (area: HTMLTextAreaElement) => void;
}

/**
 * The text as it stands in the file. The browser keeps it, and tells of it a moment after the last
 * keystroke: a whole book can be typed into like a note.
 */
export const SourceEditor = memo(function SourceEditor({
  document,
  text,
  label,
  readOnly,
  onChange,
  onSelect,
}: SourceEditorProps) {
  const area = useRef<HTMLTextAreaElement>(null);
  /** As it came from outside: its line breaks come back even when everything was deleted in between. */
  const source = useRef(text);
  const last = useRef(text);
  /** The texts that others have replaced, as they stood in the file: an undo brings them back. */
  const replaced = useRef(new Map<string, string>());
  const change = useRef(onChange);
  change.current = onChange;
  const hasTyped = useRef(false);
  const isComposing = useRef(false);
  const hasRecalled = useRef(false);

  const report = (): boolean => {
    if (!area.current || !hasTyped.current) return isComposing.current;
    hasTyped.current = false;
    const { value } = area.current;
    const now = replaced.current.get(value) ?? inSourceForm(source.current, value);
    if (now !== last.current) {
      noteStep(document, last.current, now);
      last.current = now;
      change.current(now);
    }
    return isComposing.current;
  };
  const [{ wait }] = useState(() => typingPause(report));

  // As long as the text area is there to be read: it goes before other effects end.
  // biome-ignore lint/correctness/useExhaustiveDependencies: it only reads what is current.
  useLayoutEffect(() => {
    const stop = reportsTyping(report);
    return () => {
      stop();
      report();
    };
  }, []);

  // At once: by a later effect the author may have typed on, and this would be an older text.
  useLayoutEffect(() => {
    // Its own text coming back would move the caret and end what an input method composes.
    if (!area.current || text === last.current) return;
    replaced.current.set(area.current.value, last.current);
    source.current = text;
    last.current = text;
    replaceText(area.current, editableText(text));
    hasTyped.current = false;
  }, [text]);

  return (
    <textarea
      ref={area}
      className={style.source}
      aria-label={label}
      defaultValue={editableText(text)}
      readOnly={readOnly}
      spellCheck={false}
      onInput={(event) => {
        if (event.nativeEvent instanceof InputEvent && event.nativeEvent.isComposing) return;
        hasTyped.current = true;
        wait();
      }}
      onCompositionStart={() => {
        // What was typed before is reported without the half-typed word.
        report();
        isComposing.current = true;
      }}
      onCompositionEnd={() => {
        isComposing.current = false;
        hasTyped.current = true;
        wait();
      }}
      onSelect={(event) => onSelect?.(event.currentTarget)}
      onTransitionEnd={(event) => onSelect?.(event.currentTarget)}
      onFocus={({ currentTarget }) => {
        if (hasRecalled.current || readOnly) return;
        hasRecalled.current = true;
        for (const step of recallSteps(document, currentTarget)) {
          replaced.current.set(editableText(step), step);
        }
      }}
    />
  );
});
