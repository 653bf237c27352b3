import type { Node } from '@milkdown/kit/prose/model';
import { type EditorState, Plugin, PluginKey } from '@milkdown/kit/prose/state';
import { Decoration, DecorationSet } from '@milkdown/kit/prose/view';
import { $prose } from '@milkdown/kit/utils';
import { isSceneGap, SCENE_START } from '../../reading/document/sceneGaps';
import { openedText } from './openedTexts';

interface SceneStarts {
  readonly places: readonly number[];
  readonly marks: DecorationSet;
}

const key = new PluginKey<SceneStarts>('sceneStarts');

/** Where the blocks stand that have such a gap above them in the text that was opened. */
function placesIn(state: EditorState, doc: Node): readonly number[] {
  const { text = '', blocks = [], spans = [] } = openedText(state) ?? {};
  const starts = new Set(
    blocks.filter((_block, i) => i > 0 && isSceneGap(text.slice(spans[i - 1]?.to, spans[i]?.from))),
  );
  const places: number[] = [];
  doc.forEach((block, place) => {
    if (starts.has(block)) places.push(place);
  });
  return places;
}

function marksAt(doc: Node, places: readonly number[]): SceneStarts {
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
        apply(tr, shown, before, state) {
          if (openedText(state) !== openedText(before))
            return marksAt(tr.doc, placesIn(state, tr.doc));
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
