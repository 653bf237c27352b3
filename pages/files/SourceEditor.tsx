import { memo, useLayoutEffect, useRef, useState } from 'react';
import { goesOnAs } from '../stores/documents/saveDraft';
import { reportsTyping, typingPause } from '../stores/documents/typing';
import type { OpenFile } from '../stores/rightPanelTabs';
import { editableText, inSourceForm } from './editor/sourceForm';
import { noteStep, recallSteps, type TextOfFile } from './plainTextSteps';
import { replaceText } from './replaceText';
import style from './SourceEditor.module.css';

export interface SourceEditorProps {
  /** Tells it from all others, those of other works too. */
  readonly document: string;
  readonly text: string;
  /** The document that the text is of. */
  readonly file: OpenFile;
  readonly readOnly: boolean;
  /** Hears of each text with the document that it was typed into: undo goes behind texts from outside. */
  readonly onChange: (text: string, file: OpenFile) => void;
  readonly onSelect?: (area: HTMLTextAreaElement) => void;
}

/**
 * The text as it stands in the file. The browser keeps it, and tells of it a moment after the last
 * keystroke: a whole book can be typed into like a note.
 */
export const SourceEditor = memo(function SourceEditor({
  document,
  text,
  file,
  readOnly,
  onChange,
  onSelect,
}: SourceEditorProps) {
  const area = useRef<HTMLTextAreaElement>(null);
  /** As it came from outside: its line breaks come back even when everything was deleted in between. */
  const source = useRef<TextOfFile>({ text, file });
  const last = useRef(source.current);
  /** The texts on both sides of what others have replaced, as they stood in the file: undo and redo bring them back. */
  const known = useRef(new Map<string, TextOfFile>());
  const change = useRef(onChange);
  change.current = onChange;
  const hasTyped = useRef(false);
  const isComposing = useRef(false);
  const hasRecalled = useRef(false);

  const report = (): boolean => {
    if (!area.current || !hasTyped.current) return isComposing.current;
    hasTyped.current = false;
    const { value } = area.current;
    const now = known.current.get(value)?.text ?? inSourceForm(source.current.text, value);
    if (now !== last.current.text) {
      noteStep(document, last.current, now);
      last.current = { text: now, file: source.current.file };
      change.current(now, last.current.file);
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
    if (!area.current) return;
    if (text === last.current.text) return goesOnAs(last.current.file, file);
    known.current.set(area.current.value, last.current);
    source.current = { text, file };
    last.current = source.current;
    known.current.set(editableText(text), source.current);
    replaceText(area.current, editableText(text));
    hasTyped.current = false;
  }, [text, file]);

  return (
    <textarea
      ref={area}
      className={style.source}
      aria-label={file.path}
      defaultValue={editableText(text)}
      readOnly={readOnly}
      spellCheck={false}
      onInput={({ nativeEvent, currentTarget }) => {
        if (nativeEvent instanceof InputEvent) {
          if (nativeEvent.isComposing) return;
          const isStep = nativeEvent.inputType.startsWith('history');
          if (isStep) source.current = known.current.get(currentTarget.value) ?? source.current;
        }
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
        const steps = [...recallSteps(document, file, currentTarget), last.current];
        for (const step of steps) known.current.set(editableText(step.text), step);
      }}
    />
  );
});
