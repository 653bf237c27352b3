import { isHistoryTransaction, undoDepth } from '@milkdown/kit/prose/history';
import { type EditorState, Plugin, PluginKey, type Transaction } from '@milkdown/kit/prose/state';
import { $prose } from '@milkdown/kit/utils';
import { lastSaved } from '../../stores/documents/saveDraft';
import type { OpenFile } from '../../stores/rightPanelTabs';
import type { OpenedText } from './keepSource';

export interface Opened extends OpenedText {
  /** The text with its own line breaks. */
  readonly source: string;
  /** The document as it was when it said so. */
  readonly file?: OpenFile;
}

interface Stand {
  readonly opened: Opened;
  /** How many steps could be undone when the text came. */
  readonly steps: number;
}

const key = new PluginKey<readonly Stand[]>('openedTexts');

/**
 * From here on the author's edits are laid over this text. One that others have written into goes on as before them:
 * the steps that led to it stay its own.
 */
export const beginText = (tr: Transaction, opened: Opened, goesOn = false): Transaction =>
  tr.setMeta(key, { opened, goesOn });

const documentOf = ({ file }: Opened) => file && lastSaved(file);

/** The text that the document is of. Behind a step that brought another one, undo finds the earlier. */
export const openedText = (state: EditorState): Opened | undefined =>
  key.getState(state)?.findLast(({ steps }) => steps <= undoDepth(state))?.opened;

/** Keeps the texts that stood in the editor one after the other, for undo brings back any of them. */
export const openedTexts = $prose(
  () =>
    new Plugin<readonly Stand[]>({
      key,
      state: {
        init: () => [],
        apply(tr, stands, before) {
          // What the kit adds to the first text, such as a last line to type in, is no step of the author's.
          const steps = stands.length > 0 ? undoDepth(before) : 0;
          const begun: { opened: Opened; goesOn: boolean } | undefined = tr.getMeta(key);
          const last = openedText(before);
          if (begun?.goesOn && last) {
            const isSame = ({ opened }: Stand) => documentOf(opened) === documentOf(last);
            const first = stands.find(isSame);
            return stands.flatMap((stand) =>
              stand === first ? { ...stand, opened: begun.opened } : isSame(stand) ? [] : stand,
            );
          }
          if (begun) return [...stands, { opened: begun.opened, steps }];
          const isOfAuthor =
            tr.docChanged &&
            !isHistoryTransaction(tr) &&
            !tr.getMeta('appendedTransaction') &&
            tr.getMeta('addToHistory') !== false;
          // Who types on after an undo cannot come back to what was undone.
          return isOfAuthor ? stands.filter((stand) => stand.steps <= steps) : stands;
        },
      },
    }),
);
