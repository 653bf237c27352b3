import { codeFenced } from 'micromark-core-commonmark';
import type { Extension } from 'micromark-util-types';

const BACKTICK = 96;

/**
 * Authors draw a line between two scenes, in whichever sign, and often right below the last sentence.
 * Markdown would take all that stands above it for a heading, or all that follows for code.
 */
export const drawnLines: Extension = {
  disable: { null: ['setextUnderline', 'codeFenced'] },
  flow: { [BACKTICK]: { ...codeFenced, name: 'codeFencedByTicks' } },
};
