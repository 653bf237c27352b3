import type { Node } from '@milkdown/kit/prose/model';
import { Plugin, PluginKey, type Transaction } from '@milkdown/kit/prose/state';
import { Decoration, DecorationSet } from '@milkdown/kit/prose/view';
import { $prose } from '@milkdown/kit/utils';
import { isSceneGap, SCENE_START } from '../../reading/document/sceneGaps';
import type { OpenedText } from './keepSource';

const key = new PluginKey<{ readonly places: readonly number[]; readonly marks: DecorationSet }>(
  'sceneStarts',
);

/** Marks the blocks of an opened text that stand behind such a gap. */
export function noteSceneStarts(tr: Transaction, { text, blocks, spans }: OpenedText): Transaction {
  const starts = new Set(
    blocks.filter((_block, i) => i > 0 && isSceneGap(text.slice(spans[i - 1]?.to, spans[i]?.from))),
  );
  const places: number[] = [];
  tr.doc.forEach((block, place) => {
    if (starts.has(block)) places.push(place);
  });
  return tr.setMeta(key, places);
}

function marksAt(doc: Node, places: readonly number[]) {
  const marks = places.flatMap((place) => {
    const block = doc.resolve(place).depth === 0 && doc.nodeAt(place);
    return block ? [Decoration.node(place, place + block.nodeSize, { class: SCENE_START })] : [];
  });
  return { places, marks: DecorationSet.create(doc, marks) };
}

/** Shows the blank lines between two scenes as space; they are no paragraphs of the document. */
export const sceneStarts = $prose(
  () =>
    new Plugin({
      key,
      state: {
        init: (_config, { doc }) => marksAt(doc, []),
        apply(tr, shown) {
          const noted: readonly number[] | undefined = tr.getMeta(key);
          if (noted) return marksAt(tr.doc, noted);
          if (!tr.docChanged) return shown;
          const moved = shown.places.map((place) => tr.mapping.mapResult(place));
          const left = moved.filter(({ deletedAfter }) => !deletedAfter);
          return marksAt(
            tr.doc,
            left.map(({ pos }) => pos),
          );
        },
      },
      props: { decorations: (state) => key.getState(state)?.marks },
    }),
);
