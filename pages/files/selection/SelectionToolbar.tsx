import { MessageSquarePlus } from 'lucide-react';
import {
  type FormEvent,
  type KeyboardEvent,
  type SyntheticEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { baseName } from '../../../shared/paths';
import { PROMPT_SHORTCUT_PAGE } from '../../../shared/records/feeds';
import { Button } from '../../kit/Button';
import { usePromptShortcuts } from '../../stores/usePromptShortcuts';
import { useWorkspaceStore } from '../../stores/workspaceStore';
import style from './SelectionToolbar.module.css';
import type { LineRange } from './selectedLines';
import type { SelectedPassage } from './useSelectedPassage';

const EDGE = 8;

const linesLabel = (range: LineRange | undefined): string => {
  if (!range) return '选区';
  const { startLine, endLine } = range;
  return startLine === endLine ? `L${startLine}` : `L${startLine}-L${endLine}`;
};

/** Puts a passage beside the message that the author is writing. */
function addToConversation(path: string, { content, range }: SelectedPassage, comment?: string) {
  const { addExternalReferences, incrementComposerFocusSignal } = useWorkspaceStore.getState();
  addExternalReferences([
    {
      id: `selection-${crypto.randomUUID()}`,
      kind: 'selection',
      label: `${baseName(path)} ${linesLabel(range)}`,
      path,
      content,
      ...(range && { range }),
      ...(comment && { comment }),
    },
  ]);
  document.getSelection()?.removeAllRanges();
  incrementComposerFocusSignal();
}

/** How far a box must move to stand inside another. */
const inset = (start: number, end: number, least: number, most: number) =>
  start < least ? least - start : end > most ? most - end : 0;

/** Hands the selected passage to the conversation, as it is or with a comment. */
export function SelectionToolbar({
  passage,
  path,
  onComment,
  onDone,
}: {
  readonly passage: SelectedPassage;
  readonly path: string;
  readonly onComment: (comment: string) => void;
  readonly onDone: () => void;
}) {
  const shortcuts = usePromptShortcuts(PROMPT_SHORTCUT_PAGE.editor);
  const [isCommenting, setIsCommenting] = useState(false);
  const [comment, setComment] = useState('');
  const bar = useRef<HTMLDivElement>(null);
  const field = useRef<HTMLInputElement>(null);
  const [writing] = useState(() => document.activeElement);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the form is wider than the buttons.
  useLayoutEffect(() => {
    const box = bar.current;
    const frame = box?.offsetParent;
    if (!box || !frame) return;
    const { offsetWidth: width, offsetHeight: height } = box;
    const left = passage.left - width / 2;
    const across = inset(left, left + width, EDGE, frame.clientWidth - EDGE);
    const lowest = frame.clientHeight - EDGE;
    // It covers the passage only where that fills the whole view.
    const isAbove = passage.top + height > lowest && passage.above - height >= EDGE;
    const top = isAbove ? passage.above - height : passage.top;
    box.style.left = `${passage.left + across}px`;
    box.style.top = `${top + inset(top, top + height, EDGE, lowest)}px`;
  }, [passage, isCommenting, shortcuts]);

  // At once: the first letter would take the place of the passage.
  useLayoutEffect(() => {
    if (!isCommenting) return;
    onComment('');
    field.current?.focus();
  }, [isCommenting, onComment]);

  const send = (words?: string) => {
    addToConversation(path, passage, words);
    onDone();
  };
  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (comment.trim()) send(comment.trim());
  };
  /** The selection stays while the toolbar is used; only the field takes the focus. */
  const keepSelection = (event: SyntheticEvent) => {
    event.stopPropagation();
    if (event.target !== field.current) event.preventDefault();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) {
      // An Enter that ends the composition of a word does not send the comment.
      if (event.key === 'Enter') event.preventDefault();
      return;
    }
    if (event.key !== 'Escape') return;
    event.preventDefault();
    event.stopPropagation();
    onDone();
    if (writing instanceof HTMLElement) writing.focus({ preventScroll: true });
  };

  return (
    <div
      className="select-bar"
      ref={bar}
      role="toolbar"
      aria-label="选中的文字"
      onMouseDown={keepSelection}
      onKeyDown={onKeyDown}
    >
      {isCommenting ? (
        <form className={style.form} onSubmit={submit}>
          <input
            ref={field}
            className="input"
            aria-label="评论到对话"
            placeholder="评论到对话..."
            value={comment}
            onChange={({ target }) => {
              setComment(target.value);
              onComment(target.value);
            }}
          />
          <Button type="submit" tone="primary" isSmall disabled={!comment.trim()}>
            发送
          </Button>
        </form>
      ) : (
        <>
          <Button icon={MessageSquarePlus} isSmall onClick={() => send()}>
            添加到对话
          </Button>
          <Button onClick={() => setIsCommenting(true)}>评论到对话</Button>
          {shortcuts.length > 0 && <i className="sep" />}
          {shortcuts.map(({ id, title, prompt }) => (
            <Button key={id} title={prompt} onClick={() => send(prompt)}>
              {title}
            </Button>
          ))}
        </>
      )}
    </div>
  );
}
