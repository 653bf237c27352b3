import { useLayoutEffect, useRef, useState } from 'react';
import { reportsTyping } from '../../stores/documents/typing';
import './editor.css';
import { leaveDesk, takeDesk } from './desks';
import type { EditorLook } from './editorMenus';
import type { EditorOwner, RichEditor } from './richEditor';

export interface DraftMarkdownEditorProps extends Partial<EditorLook>, EditorOwner {
  /** One for each document: another key begins with a new editor. */
  readonly editorKey: string;
  /** Where the editor waits for its author to come back. */
  readonly deskKey: string;
}

const MARKED = '.milkdown-slash-menu[data-show="true"] li.hover';

/** The rich Markdown editor. It changes nothing of a document but what the author edits. */
export function DraftMarkdownEditor(props: DraftMarkdownEditorProps) {
  return <DraftEditorBody key={props.editorKey} {...props} />;
}

function DraftEditorBody({
  deskKey,
  className = 'prose',
  content,
  file,
  onContentChange,
  placeholder = '开始撰写稿件...',
  readOnly = false,
  imageUrl,
}: DraftMarkdownEditorProps) {
  const host = useRef<HTMLDivElement>(null);
  const editor = useRef<RichEditor>(undefined);
  const [hasFailed, setHasFailed] = useState(false);
  /** In the menu that "/" opens: the focus stays in the text. */
  const [marked, setMarked] = useState<string>();
  const current = useRef({ content, file, className, deskKey, onContentChange });
  current.current = { content, file, className, deskKey, onContentChange };

  // The last letters are asked for before the page around the editor is taken down.
  useLayoutEffect(() => {
    const report = () => editor.current?.report() ?? false;
    const stop = reportsTyping(report);
    return () => {
      stop();
      report();
    };
  }, []);

  // biome-ignore lint/correctness/useExhaustiveDependencies: all else is settled with the key.
  useLayoutEffect(() => {
    if (!host.current) return;
    const look = { className, placeholder, readOnly, imageUrl };
    const desk = takeDesk(deskKey, current, look);
    host.current.append(desk.place);
    let isGone = false;
    desk.opening.then(
      (opened) => {
        if (isGone) return;
        editor.current = opened;
        opened.dress(current.current.className);
        opened.show(current.current.content, current.current.file);
      },
      (error) => {
        console.error(error);
        setHasFailed(true);
      },
    );
    return () => {
      isGone = true;
      editor.current = undefined;
      leaveDesk(current.current.deskKey, desk);
    };
  }, []);

  // At once: by a later effect the author may have typed on, and this would be an older text.
  useLayoutEffect(() => editor.current?.show(content, file), [content, file]);
  useLayoutEffect(() => editor.current?.dress(className), [className]);

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only listens to the editor in it.
    <div
      className="rich-editor"
      ref={host}
      onKeyUp={() => setMarked(host.current?.querySelector(MARKED)?.textContent.trim())}
    >
      <p className="sr" role="status">
        {marked}
      </p>
      {hasFailed && <p className="empty">这个文档暂时不能这样编辑，请查看源码。</p>}
    </div>
  );
}
