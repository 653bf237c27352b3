import { isHistoryTransaction } from '@milkdown/kit/prose/history';
import { Fragment, type Node, Slice } from '@milkdown/kit/prose/model';
import { type EditorState, Plugin, PluginKey } from '@milkdown/kit/prose/state';
import { Decoration, DecorationSet, type EditorView } from '@milkdown/kit/prose/view';
import { $prose } from '@milkdown/kit/utils';
import { isSceneGap, SCENE_START } from '../../reading/document/sceneGaps';
import { type Gap, gapAbove, gapsBetween } from './edits';
import { isOnlyBegun } from './movedBlocks';
import { openedText } from './openedTexts';
import { withoutSpace } from './space';

interface SceneStarts {
  readonly places: readonly number[];
  readonly marks: DecorationSet;
}

const key = new PluginKey<SceneStarts>('sceneStarts');

/** Where the blocks stand that have such a gap above them in the text, and no empty paragraph that shows it. */
function placesIn(state: EditorState, doc: Node): readonly number[] {
  const opened = openedText(state);
  if (!opened) return [];
  const page = withoutSpace(doc.children);
  const isStart = ({ old }: Gap) =>
    old !== undefined && isSceneGap(gapAbove(opened, old).slice(opened.spaces[old]));
  const starts = new Set(
    gapsBetween(opened, page)
      .filter(isStart)
      .map(({ block }) => page.blocks[block]),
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
          const isOther = openedText(state) !== openedText(before);
          if (!isOther && !tr.docChanged) return shown;
          const moved = shown.places.map((place) => tr.mapping.mapResult(place));
          const isTyping =
            !isOther &&
            !isHistoryTransaction(tr) &&
            tr.doc.childCount === before.doc.childCount &&
            moved.every(({ deletedAfter }) => !deletedAfter);
          return marksAt(tr.doc, isTyping ? moved.map(({ pos }) => pos) : placesIn(state, tr.doc));
        },
      },
      props: { decorations: (state) => key.getState(state)?.marks },
    }),
);

/** In what is copied the space between scenes is an empty paragraph, which any program keeps. */
export function withSceneSpace(slice: Slice, { state }: EditorView): Slice {
  const { $from } = state.selection;
  const starts = new Set(key.getState(state)?.places);
  const { content, openStart, openEnd } = slice;
  const isStart = (i: number) => i > 0 && starts.has($from.posAtIndex($from.index(0) + i, 0));
  const isCopied = (block: Node) => block !== content.lastChild || !isOnlyBegun(block, openEnd);
  const space = state.schema.node('paragraph');
  const blocks = content.content.flatMap((block, i) =>
    isStart(i) && isCopied(block) ? [space, block] : block,
  );
  return new Slice(Fragment.from(blocks), openStart, openEnd);
}
