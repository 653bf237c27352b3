import {
  type ClipboardEvent,
  type FormEvent,
  type KeyboardEvent,
  type Ref,
  useCallback,
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
} from 'react';
import { conversationKey } from '../../../shared/conversationKey';
import { rowClass } from '../../reading/rowClass';
import { useWorkspaceStore } from '../../stores/workspaceStore';
import style from './Composer.module.css';
import {
  forgetComposerEdits,
  getComposerCaretOffset,
  listComposerTokenSpans,
  readComposerText,
  replaceComposerContent,
  scrollComposerCaretIntoView,
  selectedComposerSpan,
  setComposerCaretOffset,
} from './composerDom';
import { detectMentionTrigger, insertionBehind, type MentionTrigger } from './mentionTrigger';
import { renderComposerText, type TokenSources } from './renderComposerText';
import { TokenIcons, useTokenIcons } from './TokenIcons';
import { useLateMessages } from './useLateMessages';

/** What the buttons and popups around the field may do with it. */
export interface ComposerFieldHandle {
  /** Puts a text in the place of the word that a popup completes. */
  insertAtTrigger(text: string): void;
  openPopup(sign: '/' | '@'): void;
  /** Takes them back, if they open the word that begins here. What the author typed behind them stays. */
  takeBackSign(start: number): void;
}

export interface ComposerFieldProps extends Omit<TokenSources, 'iconOf'> {
  readonly ref: Ref<ComposerFieldHandle>;
  readonly disabled: boolean;
  readonly onTrigger: (trigger: MentionTrigger | undefined) => void;
  /** A key for the open popup; true when the popup took it. */
  readonly onPopupKey: (event: KeyboardEvent) => boolean;
  readonly onImagesPasted: (images: readonly File[]) => void;
}

/** Where the part of a text ends that another text did not have. */
function endOfChange(before: string, after: string): number {
  let same = 0;
  const shorter = Math.min(before.length, after.length);
  while (same < shorter && before.at(-1 - same) === after.at(-1 - same)) same += 1;
  return after.length - same;
}

/** An edit of what the field shows, in a text that has had more put before or behind it since. */
function editIn(text: string, shown: string, edited: string): string {
  if (shown === '') return edited;
  if (text.endsWith(shown)) return text.slice(0, text.length - shown.length) + edited;
  return text.startsWith(shown) ? edited + text.slice(shown.length) : edited;
}

/** Whether a text is the one that the field shows, with more before or behind it. */
const isLonger = (text: string, shown: string) =>
  text.startsWith(shown.trimEnd()) || text.endsWith(shown);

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
 * change came from elsewhere, so that the caret never jumps while the author types. What is added to
 * the author's text is an edit that can be undone. With any other text the field begins anew: undo must
 * not bring back what stands in another conversation, or was sent.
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
  const draft = useWorkspaceStore(({ selectedProjectId, selectedConversationId }) =>
    conversationKey(selectedProjectId ?? '', selectedConversationId),
  );
  const sending = useLateMessages(draft).map((line) => `正在发送：${line}`);
  // An empty field has room for one of them.
  const inField = instruction ? undefined : sending.pop();
  const drawnDraft = useRef<string>(undefined);
  const element = useRef<HTMLDivElement>(null);
  const syncedText = useRef('');
  /**
   * What stands here as it was drawn, without an edit since. The files and skills that it names may
   * become known only later, and a name with a blank in it ended at the blank until then.
   */
  const untouchedText = useRef<string>(undefined);
  /** An input method holds a word: drawn anew, the field would keep its letters. */
  const isHalfTyped = useRef(false);
  /** Where a button has typed the sign of the open popup. */
  const ownSign = useRef<number>(undefined);
  const icons = useTokenIcons();

  const render = useCallback(
    (target: Element, text: string) =>
      renderComposerText(target, text, { files, skills, iconOf: icons.iconOf }),
    [files, skills, icons.iconOf],
  );
  const detect = useCallback(() => {
    const field = element.current;
    if (!field || document.activeElement !== field) return;
    const caret = getComposerCaretOffset(field);
    // Behind a finished token there is nothing to complete, and Enter sends.
    const isFinished = listComposerTokenSpans(field).some(({ end }) => end === caret);
    onTrigger(isFinished ? undefined : detectMentionTrigger(readComposerText(field), caret));
  }, [onTrigger]);
  /** At once: a letter that comes before the caret stands in its place lands in another. */
  const placeCaret = useCallback(
    (offset: number) => {
      const field = element.current;
      if (!field) return;
      field.focus();
      setComposerCaretOffset(field, offset);
      scrollComposerCaretIntoView(field);
      detect();
    },
    [detect],
  );

  const readEdit = ({ currentTarget: field, nativeEvent }: FormEvent<HTMLDivElement>) => {
    const text = readComposerText(field);
    untouchedText.current = undefined;
    // Something lies on a key.
    if (rowClass(text)) field.classList.add('has-long-row');
    const isUndone = (nativeEvent as InputEvent).inputType.startsWith('history');
    if (isUndone && !getSelection()?.isCollapsed) {
      // What was drawn anew is selected now: the next letter would take the place of all of it.
      setComposerCaretOffset(field, endOfChange(syncedText.current, text));
    }
    setInstruction(editIn(useWorkspaceStore.getState().instruction, syncedText.current, text));
    syncedText.current = text;
    detect();
    requestAnimationFrame(() => scrollComposerCaretIntoView(field));
  };
  /** Changes the text as one edit of the author's, with its tokens. */
  const edit = useCallback(
    (field: HTMLElement, text: string, caret: number) => {
      const content = document.createElement('div');
      render(content, text);
      field.focus();
      replaceComposerContent(field, content);
      placeCaret(caret);
    },
    [render, placeCaret],
  );
  const type = (text: string) => {
    element.current?.focus();
    document.execCommand('insertText', false, text);
  };

  const draw = useCallback(() => {
    const field = element.current;
    if (!field) return;
    const { instruction: text, composerFocusSignal } = useWorkspaceStore.getState();
    const isSameDraft = drawnDraft.current === draft;
    drawnDraft.current = draft;
    const shown = syncedText.current;
    const hasShown = shown !== '' && (text.endsWith(shown) || text.startsWith(shown));
    if (isHalfTyped.current && hasShown) return;
    // What was typed while a first message was on its way goes on in its new conversation.
    const isSameText = readComposerText(field) === text && text === shown;
    const anew = document.createElement('div');
    if (isSameText && text === untouchedText.current) render(anew, text);
    const hasNewTokens = anew.hasChildNodes() && anew.innerHTML !== field.innerHTML;
    if (isSameText && !hasNewTokens && (isSameDraft || text)) return;
    const isFocused = document.activeElement === field;
    // What came before the author's words moves the caret along with them.
    const caret =
      isFocused && shown && text.endsWith(shown)
        ? text.length - shown.length + getComposerCaretOffset(field)
        : text.length;
    const isWanted = isFocused || composerFocusSignal !== followedSignal;
    syncedText.current = text;
    if (isSameDraft && isWanted && !hasNewTokens && isLonger(text, shown)) {
      edit(field, text, caret);
      return;
    }
    forgetComposerEdits(field);
    render(field, text);
    untouchedText.current = text;
    if (isFocused) placeCaret(caret);
  }, [draft, render, edit, placeCaret]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: it draws the latest text.
  useLayoutEffect(draw, [draw, instruction]);

  useEffect(() => {
    if (focusSignal === followedSignal) return;
    followedSignal = focusSignal;
    const follow = () => placeCaret(useWorkspaceStore.getState().instruction.length);
    // The page that called for it is gone: letters that come before the next frame would be lost.
    const isFree = document.activeElement === document.body;
    if (isFree) follow();
    // A menu or dialog that called for it first gives the focus back to where it was, by a timer of its own.
    requestAnimationFrame(() =>
      setTimeout(() => {
        if (!isFree || document.activeElement !== element.current) follow();
      }),
    );
  }, [focusSignal, placeCaret]);

  const takeBackSign = (start: number) => {
    const field = element.current;
    if (!field || ownSign.current !== start) return;
    ownSign.current = undefined;
    const text = readComposerText(field);
    if (!/^ [@/]/.test(text.slice(start - 1))) return;
    const caret = Math.max(0, getComposerCaretOffset(field) - 2);
    edit(field, text.slice(0, start - 1) + text.slice(start + 1), caret);
  };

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
      // A command leaves nothing behind, nor does the button that opened the popup.
      const isAllGone = text === '' && ownSign.current === start;
      const before = old.slice(0, isAllGone ? start - 1 : start);
      const added = insertionBehind(before, text);
      ownSign.current = undefined;
      edit(field, before + added + old.slice(end), before.length + added.length);
    },
    openPopup(sign) {
      const field = element.current;
      if (!field) return;
      // Another one in its place, unless the author has gone on from there.
      takeBackSign(getComposerCaretOffset(field) - 1);
      type(` ${sign}`);
      ownSign.current = getComposerCaretOffset(field) - 1;
    },
    takeBackSign,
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

  /** A token leaves as the text that it stands for. */
  const onCopy = (event: ClipboardEvent<HTMLDivElement>) => {
    const { start, end } = selectedComposerSpan(event.currentTarget);
    if (start === end) return;
    event.preventDefault();
    const text = readComposerText(event.currentTarget).slice(start, end);
    event.clipboardData.setData('text/plain', text);
    if (event.type === 'cut') document.execCommand('delete');
  };

  const onPaste = (event: ClipboardEvent<HTMLDivElement>) => {
    event.preventDefault();
    const { clipboardData: data, currentTarget: field } = event;
    const pasted = data.getData('text/plain').replace(/\r\n?/g, '\n');
    const images = [...data.files].filter(({ type }) => type.startsWith('image/'));
    // Cells of a spreadsheet come with a picture of them, and a copied picture file with its name.
    if (images.length > 0 && (!pasted || images.some(({ name }) => name === pasted))) {
      onImagesPasted(images);
    } else if (pasted) {
      const text = readComposerText(field);
      const { start, end } = selectedComposerSpan(field);
      edit(field, text.slice(0, start) + pasted + text.slice(end), start + pasted.length);
    }
  };

  return (
    <>
      <TokenIcons root={icons.root} />
      {sending.map((line) => (
        <p key={line} className={`cut fine ${style.sending}`}>
          {line}
        </p>
      ))}
      {/* biome-ignore lint/a11y/useSemanticElements: no text area can hold tokens. */}
      <div
        ref={element}
        className={`composer-field ${style.field}`}
        role="textbox"
        tabIndex={0}
        aria-multiline
        aria-label="任务指令"
        // What goes away in the conversation leaves the focus here.
        data-landing=""
        aria-disabled={disabled}
        data-placeholder={instruction ? undefined : (inField ?? '写些什么？')}
        contentEditable={disabled ? 'false' : 'plaintext-only'}
        suppressContentEditableWarning
        spellCheck={false}
        onInput={readEdit}
        onCompositionStart={() => {
          isHalfTyped.current = true;
        }}
        onCompositionEnd={() => {
          isHalfTyped.current = false;
          draw();
        }}
        onKeyDown={onKeyDown}
        onKeyUp={detect}
        onMouseUp={detect}
        onCopy={onCopy}
        onCut={onCopy}
        onPaste={onPaste}
      />
    </>
  );
}
