import {
  type ClipboardEvent,
  type KeyboardEvent,
  type Ref,
  useCallback,
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
} from 'react';
import { useWorkspaceStore } from '../../stores/workspaceStore';
import style from './Composer.module.css';
import {
  getComposerCaretOffset,
  listComposerTokenSpans,
  readComposerText,
  scrollComposerCaretIntoView,
  setComposerCaretOffset,
} from './composerDom';
import { detectMentionTrigger, type MentionTrigger } from './mentionTrigger';
import { renderComposerText, type TokenSources } from './renderComposerText';
import { TokenIcons, useTokenIcons } from './TokenIcons';

/** What the buttons and popups around the field may do with it. */
export interface ComposerFieldHandle {
  /** Puts a text in the place of the word that a popup completes. */
  insertAtTrigger(text: string): void;
  /** Types a text at the caret. */
  insertAtCaret(text: string): void;
}

export interface ComposerFieldProps extends Omit<TokenSources, 'iconOf'> {
  readonly ref: Ref<ComposerFieldHandle>;
  readonly disabled: boolean;
  readonly onTrigger: (trigger: MentionTrigger | undefined) => void;
  /** A key for the open popup; true when the popup took it. */
  readonly onPopupKey: (event: KeyboardEvent) => boolean;
  readonly onImagesPasted: (images: readonly File[]) => void;
}

/** While an input method composes, keys belong to it: Enter confirms a word, it sends nothing. */
const isComposing = ({ nativeEvent }: KeyboardEvent) =>
  nativeEvent.isComposing || nativeEvent.keyCode === 229;

/**
 * The last call for the focus that was followed. A composer that comes back later, in the place of a
 * question, must not take the focus from a chapter that is being written.
 */
let followedSignal = 0;

/**
 * The editable text. The store's instruction is the truth; the field is drawn from it only when the
 * change came from elsewhere, so that the caret never jumps while the author types.
 */
export function ComposerField({
  ref,
  files,
  skills,
  disabled,
  onTrigger,
  onPopupKey,
  onImagesPasted,
}: ComposerFieldProps) {
  const instruction = useWorkspaceStore((workspace) => workspace.instruction);
  const setInstruction = useWorkspaceStore((workspace) => workspace.setInstruction);
  const focusSignal = useWorkspaceStore((workspace) => workspace.composerFocusSignal);
  const element = useRef<HTMLDivElement>(null);
  const syncedText = useRef('');
  const icons = useTokenIcons();

  const render = useCallback(
    (text: string) => {
      if (element.current) {
        renderComposerText(element.current, text, { files, skills, iconOf: icons.iconOf });
      }
      syncedText.current = text;
    },
    [files, skills, icons.iconOf],
  );
  const detect = useCallback(() => {
    const field = element.current;
    if (!field || document.activeElement !== field) return;
    onTrigger(detectMentionTrigger(readComposerText(field), getComposerCaretOffset(field)));
  }, [onTrigger]);
  /** The new text has been drawn by the next frame; only then the caret finds its place in it. */
  const placeCaret = useCallback(
    (offset: number) =>
      requestAnimationFrame(() => {
        const field = element.current;
        if (!field) return;
        field.focus();
        setComposerCaretOffset(field, offset);
        scrollComposerCaretIntoView(field);
        detect();
      }),
    [detect],
  );

  const readEdit = () => {
    const field = element.current;
    if (!field) return;
    const text = readComposerText(field);
    syncedText.current = text;
    setInstruction(text);
    detect();
    requestAnimationFrame(() => scrollComposerCaretIntoView(field));
  };
  const type = (text: string) => {
    element.current?.focus();
    document.execCommand('insertText', false, text);
  };

  useLayoutEffect(() => {
    const field = element.current;
    if (!field) return;
    const isCurrent = readComposerText(field) === instruction && instruction === syncedText.current;
    if (isCurrent) return;
    render(instruction);
    if (document.activeElement === field) placeCaret(instruction.length);
  }, [instruction, render, placeCaret]);

  useEffect(() => {
    if (focusSignal === followedSignal) return;
    followedSignal = focusSignal;
    placeCaret(useWorkspaceStore.getState().instruction.length);
  }, [focusSignal, placeCaret]);

  useImperativeHandle(ref, () => ({
    insertAtTrigger(text) {
      const field = element.current;
      if (!field) return;
      const old = readComposerText(field);
      const caret = getComposerCaretOffset(field);
      const { start, end } = detectMentionTrigger(old, caret) ?? {
        start: old.length,
        end: old.length,
      };
      const next = old.slice(0, start) + text + old.slice(end);
      render(next);
      setInstruction(next);
      placeCaret(start + text.length);
    },
    insertAtCaret: type,
  }));

  /** A token goes as a whole, as the author sees it. */
  const deleteToken = (key: string): boolean => {
    const field = element.current;
    const selection = getSelection();
    if (!field || !selection?.isCollapsed) return false;
    const caret = getComposerCaretOffset(field);
    const span = listComposerTokenSpans(field).find(({ start, end }) =>
      key === 'Backspace' ? end === caret : start === caret,
    );
    if (!span) return false;
    // As a command of the author's it can be undone.
    selection.selectAllChildren(field);
    selection.getRangeAt(0).selectNode(span.element);
    document.execCommand('delete');
    return true;
  };

  const onKeyDown = (event: KeyboardEvent<HTMLDivElement>) => {
    if (isComposing(event)) return;
    const { key, shiftKey } = event;
    const isHandled =
      key === 'Backspace' || key === 'Delete' ? deleteToken(key) : onPopupKey(event);
    if (isHandled) event.preventDefault();
    else if (key === 'Enter') {
      event.preventDefault();
      if (shiftKey) type('\n');
      else event.currentTarget.closest('form')?.requestSubmit();
    }
  };

  const onPaste = (event: ClipboardEvent) => {
    event.preventDefault();
    const images = [...event.clipboardData.files].filter((file) => file.type.startsWith('image/'));
    if (images.length > 0) onImagesPasted(images);
    else type(event.clipboardData.getData('text/plain').replace(/\r\n?/g, '\n'));
  };

  return (
    <>
      <TokenIcons root={icons.root} />
      {/* biome-ignore lint/a11y/useSemanticElements: no text area can hold tokens. */}
      <div
        ref={element}
        className={`composer-field ${style.field}`}
        role="textbox"
        tabIndex={0}
        aria-multiline
        aria-label="任务指令"
        aria-disabled={disabled}
        data-placeholder={instruction ? undefined : '写些什么？'}
        contentEditable={disabled ? 'false' : 'plaintext-only'}
        suppressContentEditableWarning
        spellCheck={false}
        onInput={readEdit}
        onKeyDown={onKeyDown}
        onKeyUp={detect}
        onMouseUp={detect}
        onPaste={onPaste}
      />
    </>
  );
}
