import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { reportsTyping } from '../../stores/documents/typing';
import './editor.css';
import type { EditorLook } from './features';
import { openRichEditor, type RichEditor } from './richEditor';

export interface DraftMarkdownEditorProps extends Partial<EditorLook> {
  readonly content: string;
  /** One for each document: another key begins with a new editor. */
  readonly editorKey: string;
  readonly onContentChange: (text: string) => void;
}

/** The rich Markdown editor. It changes nothing of a document but what the author edits. */
export function DraftMarkdownEditor(props: DraftMarkdownEditorProps) {
  return <DraftEditorBody key={props.editorKey} {...props} />;
}

function DraftEditorBody({
  className = 'prose',
  content,
  onContentChange,
  placeholder = '开始撰写稿件...',
  readOnly = false,
  imageUrl,
}: DraftMarkdownEditorProps) {
  const host = useRef<HTMLDivElement>(null);
  const editor = useRef<RichEditor>(undefined);
  const [hasFailed, setHasFailed] = useState(false);
  const current = useRef({ content, onContentChange });
  current.current = { content, onContentChange };

  // biome-ignore lint/correctness/useExhaustiveDependencies: how an editor looks is settled with its key.
  useEffect(() => {
    // Each has a place of its own: the one before may still be on its way out.
    const place = host.current?.appendChild(document.createElement('div'));
    if (!place) return;
    let isGone = false;
    const opening = openRichEditor(place, {
      text: () => current.current.content,
      onChange: (text) => current.current.onContentChange(text),
      className,
      placeholder,
      readOnly,
      imageUrl,
    });
    opening.then(
      (opened) => {
        if (isGone) return;
        editor.current = opened;
      },
      (error) => {
        console.error(error);
        setHasFailed(true);
      },
    );
    return () => {
      isGone = true;
      editor.current = undefined;
      place.remove();
      opening.then((opened) => opened.destroy()).catch(() => {});
    };
  }, []);

  // The last letters are asked for before the page around the editor is taken down.
  useLayoutEffect(() => {
    const report = () => editor.current?.report() ?? false;
    const stop = reportsTyping(report);
    return () => {
      stop();
      report();
    };
  }, []);

  // At once: by a later effect the author may have typed on, and this would be an older text.
  useLayoutEffect(() => editor.current?.show(content), [content]);

  return (
    <div className="rich-editor" ref={host}>
      {hasFailed && <p className="empty">这个文档暂时不能这样编辑，请查看源码。</p>}
    </div>
  );
}
