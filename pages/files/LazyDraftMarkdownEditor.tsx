import { Suspense } from 'react';
import { laterPart } from '../kit/laterPart';
import type { DraftMarkdownEditorProps } from './editor/DraftMarkdownEditor';
import { PanelSkeleton } from './PanelSkeleton';

const Editor = laterPart(
  async () => (await import('./editor/DraftMarkdownEditor')).DraftMarkdownEditor,
);

/** The rich editor is a large piece of code that only those who write in it need. */
export function LazyDraftMarkdownEditor(props: DraftMarkdownEditorProps) {
  return (
    <Suspense fallback={<PanelSkeleton label="正在打开编辑器" />}>
      <Editor {...props} />
    </Suspense>
  );
}
