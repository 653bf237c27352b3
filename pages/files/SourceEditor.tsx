import { memo, useLayoutEffect, useRef, useState } from 'react';
import { isMostlyIn } from '../../shared/textLikeness';
import { goesOnAs } from '../stores/documents/saveDraft';
import { reportsTyping, typingPause } from '../stores/documents/typing';
import type { OpenFile } from '../stores/rightPanelTabs';
import { editableText, inSourceForm } from './editor/sourceForm';
import { type PlainText, plainText, withOthers, withStep, withTyped } from './plainTextSteps';
import { replaceText, rewrite } from './replaceText';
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

/** By document, the texts with all that their authors did: the browser forgets it with the text area. */
const texts = new Map<string, PlainText>();

function goOn(document: string, text: string, file: OpenFile): PlainText {
  const left = texts.get(document);
  if (left && inSourceForm(left.source, left.value) === text) return left;
  // Another chapter may have come to its place.
  const isOwn = left !== undefined && isMostlyIn(left.value, text);
  return isOwn ? withOthers(left, text, file, true) : plainText(text, file);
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
  const own = useRef(useState(() => goOn(document, text, file))[0]);
  /** As its owner knows it. */
  const last = useRef(text);
  const current = useRef({ document, onChange });
  current.current = { document, onChange };
  const hasTyped = useRef(false);
  const isComposing = useRef(false);

  const report = (): boolean => {
    if (!area.current || !hasTyped.current) return isComposing.current;
    hasTyped.current = false;
    const { value, selectionEnd } = area.current;
    own.current = withTyped(own.current, value, selectionEnd);
    const now = inSourceForm(own.current.source, value);
    if (now !== last.current) {
      last.current = now;
      current.current.onChange(now, own.current.file);
    }
    return isComposing.current;
  };
  const [{ wait }] = useState(() => typingPause(report));

  // As long as the text area is there to be read: it goes before other effects end.
  // biome-ignore lint/correctness/useExhaustiveDependencies: it only reads what is current.
  useLayoutEffect(() => {
    const step = (way: 'undo' | 'redo') => {
      if (!area.current || area.current.readOnly) return;
      report();
      own.current = withStep(own.current, way);
      rewrite(area.current, own.current.value);
    };
    const input = (event: InputEvent) => {
      // With the caret in another field, it is that one's.
      if (!event.inputType.startsWith('history') || event.defaultPrevented) return;
      event.preventDefault();
      step(event.inputType === 'historyUndo' ? 'undo' : 'redo');
    };
    const press = (event: KeyboardEvent) => {
      const key = event.key.toLowerCase();
      if (!(event.ctrlKey || event.metaKey) || event.altKey || !/^[zy]$/.test(key)) return;
      event.preventDefault();
      step(key === 'y' || event.shiftKey ? 'redo' : 'undo');
    };
    area.current?.addEventListener('beforeinput', input);
    area.current?.addEventListener('keydown', press);
    const stop = reportsTyping(report);
    return () => {
      stop();
      report();
      texts.set(current.current.document, own.current);
    };
  }, []);

  // At once: by a later effect the author may have typed on, and this would be an older text.
  useLayoutEffect(() => {
    // Its own text coming back would move the caret and end what an input method composes.
    if (!area.current) return;
    if (text === last.current) return goesOnAs(own.current.file, file);
    own.current = withOthers(own.current, text, file);
    last.current = text;
    replaceText(area.current, own.current.value);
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
      onInput={() => {
        if (isComposing.current) return;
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
    />
  );
});
