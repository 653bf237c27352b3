import type { Root } from 'mdast';

/** Two blank lines or more: there a scene ends. A page shows them only by a mark on what follows. */
export const isSceneGap = (gap: string): boolean => /\n[ \t]*\n[ \t]*\n/.test(gap);

export const SCENE_START = 'scene-start';

/** Marks the blocks of a section that begin a scene. The line break above a section is not in it. */
export function markSceneStarts(tree: Root, section: string): void {
  const text = `\n${section}`;
  let end = 0;
  for (const block of tree.children) {
    const { start, end: last } = block.position ?? {};
    if (isSceneGap(text.slice(end, (start?.offset ?? 0) + 1))) {
      block.data = { ...block.data, hProperties: { className: [SCENE_START] } };
    }
    end = (last?.offset ?? 0) + 1;
  }
}
