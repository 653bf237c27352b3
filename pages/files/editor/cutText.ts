import { Plugin, PluginKey, Selection } from '@milkdown/kit/prose/state';
import type { EditorView } from '@milkdown/kit/prose/view';
import { $prose } from '@milkdown/kit/utils';
import { replaceBlocks } from './replaceBlocks';

interface Cut {
  /** What was selected, in the document as it was. */
  readonly selection: Selection;
  /** Where the caret stood afterwards. */
  readonly caret: number;
}

const key = new PluginKey<Cut | undefined>('cutText');

/** Remembers what was cut out, until something else is done. */
export const rememberCut = $prose(
  () =>
    new Plugin<Cut | undefined>({
      key,
      state: {
        init: () => undefined,
        apply(tr, cut, { selection }) {
          if (tr.getMeta('uiEvent') === 'cut') return { selection, caret: tr.selection.from };
          if (!cut || !tr.docChanged) return cut;
          if (tr.getMeta('isJoined')) return undefined;
          const isOfKit = tr.getMeta('appendedTransaction') || tr.getMeta('addToHistory') === false;
          return isOfKit ? { ...cut, caret: tr.mapping.map(cut.caret) } : undefined;
        },
      },
    }),
);

const withoutBlanks = (text: string) => text.replace(/\s/g, '');

/**
 * Whoever pastes at once where they have just cut finds the document as it was: a page that is copied does
 * not say all that stood there. Answers whether this was so.
 */
export function pasteBack(view: EditorView, data: DataTransfer | null): boolean {
  const cut = key.getState(view.state);
  const { selection, tr } = view.state;
  if (!cut || !selection.empty || selection.from !== cut.caret) return false;
  const slice = cut.selection.content();
  const text = view.someProp('clipboardTextSerializer', (write) => write(slice, view)) ?? '';
  const isSame = withoutBlanks(data?.getData('text/plain') ?? '') === withoutBlanks(text);
  if (!isSame || !data?.types.includes('text/html')) return false;
  replaceBlocks(tr, cut.selection.$from.node(0).children);
  const end = Selection.near(tr.doc.resolve(cut.selection.to), -1);
  view.dispatch(
    tr.setSelection(end).setMeta('paste', true).setMeta('uiEvent', 'paste').scrollIntoView(),
  );
  return true;
}
