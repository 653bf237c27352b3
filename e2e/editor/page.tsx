import { createElement, StrictMode, useState } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { DraftMarkdownEditor } from '../../pages/files/editor/DraftMarkdownEditor';
import { collectTyping } from '../../pages/stores/documents/typing';

/** What the test calls in the page: one document in the editor, whose text its owner keeps. */
export interface EditorPage {
  open(text: string): Promise<void>;
  /** Looks at another page, and comes back to the same document. */
  comeBack(): Promise<void>;
  /** Another text from outside, such as the file's on disk, or one that others have written into meanwhile. */
  give(text: string, isJoined?: boolean): void;
  /** The text as the owner has it, with what the editor still held. */
  text(): string;
  reports(): number;
  close(): void;
}

const root = createRoot(document.body.appendChild(document.createElement('main')));
let text = '';
let reports = 0;
let documents = 0;
let give = (_text: string, _isJoined?: boolean) => {};

function Owner({ first, id }: { first: string; id: number }) {
  const [{ content, isJoined }, setContent] = useState({ content: first, isJoined: false });
  give = (next, isOfBoth = false) => {
    text = next;
    setContent({ content: next, isJoined: isOfBoth });
  };
  const onContentChange = (next: string) => {
    reports += 1;
    give(next);
  };
  const key = String(id);
  return createElement(DraftMarkdownEditor, {
    content,
    file: { path: '第一章.md', content, isJoined },
    editorKey: key,
    deskKey: key,
    onContentChange,
  });
}

async function draw(): Promise<void> {
  const owner = createElement(Owner, { first: text, id: documents, key: documents });
  flushSync(() => root.render(createElement(StrictMode, null, owner)));
  const isOpen = () => document.querySelectorAll('.ProseMirror').length === 1;
  await new Promise<void>((resolve) => {
    const look = () => (isOpen() ? setTimeout(resolve) : requestAnimationFrame(look));
    setTimeout(look);
  });
}

const page: EditorPage = {
  open(first) {
    text = first;
    reports = 0;
    documents += 1;
    return draw();
  },
  comeBack() {
    flushSync(() => root.render(null));
    return draw();
  },
  give: (next, isJoined) => flushSync(() => give(next, isJoined)),
  text: () => {
    collectTyping();
    return text;
  },
  reports: () => reports,
  close: () => root.render(null),
};

Object.assign(window, { editorPage: page });
