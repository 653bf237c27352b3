import { lazy, Suspense } from 'react';
import type { DraftMarkdownEditorProps } from './editor/DraftMarkdownEditor';
import { PanelSkeleton } from './PanelSkeleton';

const load = () => import('./editor/DraftMarkdownEditor');

const Editor = lazy(async () => ({ default: (await load()).DraftMarkdownEditor }));

/** The rich editor is a large piece of code that only those who write in it need. */
export function LazyDraftMarkdownEditor(props: DraftMarkdownEditorProps) {
  return (
    <Suspense fallback={<PanelSkeleton label="正在打开编辑器" />}>
      <Editor {...props} />
    </Suspense>
  );
}
