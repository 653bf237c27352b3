import type { Nodes, Parents, Root } from 'mdast';
import { indentedParagraphs } from './indentedParagraphs';
import { markSceneStarts } from './sceneGaps';

const LINE_BREAK = /^<br\s*\/?>$/i;

const isLineBreak = (node?: Nodes) => node?.type === 'html' && LINE_BREAK.test(node.value);

/** Tags have no place on a page that is read; only a line break is one, with the line feed behind it. */
function leaveOutHtml(parent: Parents): void {
  const children = (parent.children as Nodes[]).flatMap((child, i, all): Nodes[] => {
    if (child.type === 'html') return isLineBreak(child) ? [{ type: 'break' }] : [];
    if (child.type === 'text' && isLineBreak(all[i - 1])) {
      return [{ ...child, value: child.value.replace(/^\n/, '') }];
    }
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
