import type { Nodes, Parents, Root } from 'mdast';
import { indentedParagraphs } from './indentedParagraphs';
import { markSceneStarts } from './sceneGaps';

const LINE_BREAK = /^<br\s*\/?>$/i;

/** Tags have no place on a page that is read; only a line break is one. */
function leaveOutHtml(parent: Parents): void {
  const children = (parent.children as Nodes[]).flatMap((child): Nodes[] => {
    if (child.type === 'html') return LINE_BREAK.test(child.value) ? [{ type: 'break' }] : [];
    if ('children' in child) leaveOutHtml(child);
    return [child];
  });
  parent.children = children as typeof parent.children;
}

export const readingPlugins = [
  indentedParagraphs,
  () => (tree: Root, file: unknown) => {
    markSceneStarts(tree, String(file));
    leaveOutHtml(tree);
  },
];
