import type { Nodes, Parents, Root } from 'mdast';
import { withoutTags } from '../syntax/htmlTags';
import { indentedParagraphs } from './indentedParagraphs';
import { keepLoneSigns } from './loneSigns';
import { markSceneStarts } from './sceneGaps';

/** Tags have no place on a page that is read, but the words that stand between them have. */
function leaveOutTags(parent: Parents): void {
  const children = (parent.children as Nodes[]).flatMap((child): Nodes[] => {
    if ('children' in child) leaveOutTags(child);
    if (child.type !== 'html') return [child];
    // Only a block of tags has words in it: those in a line stand beside its tags.
    const value = withoutTags(child.value)
      .replace(/(?<!\s)\s*\n\s*/g, '\n')
      .trim();
    const { data } = child;
    return value ? [{ type: 'paragraph', data, children: [{ type: 'text', value }] }] : [];
  });
  parent.children = children as typeof parent.children;
}

/** A line of a play begins with who speaks. Further on a bold word is only emphasised. */
function markSpeakers(tree: Root): void {
  for (const block of tree.children) {
    const [first] = block.type === 'paragraph' ? block.children : [];
    if (first?.type === 'strong') first.data = { hProperties: { className: ['speaker'] } };
  }
}

export const readingPlugins = [
  indentedParagraphs,
  () => (tree: Root, file: unknown) => {
    keepLoneSigns(tree, String(file));
    markSceneStarts(tree, String(file));
    leaveOutTags(tree);
    markSpeakers(tree);
  },
];
