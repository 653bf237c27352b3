/** In these blocks the agent speaks to the workbench. */
const FOR_HOST = /inkloom-(?:goal-round|project-site)|quenda-(?:subagent-request|background-task)/i;

/** Fenced blocks, the last of which may have no end yet, or no more than the first of its signs. */
const FENCED =
  /^[ \t]*(?:```([^`\n]*)(?:\n[\s\S]*?(?:```|(?![\s\S]))|(?![\s\S]))|`{1,2}(?![\s\S]))/gm;

/**
 * What the agent has said so far as its author may read it: without the blocks for the workbench, and
 * without a beginning of which nobody knows yet what it will be.
 */
export const textForAuthor = (text: string): string =>
  text.includes('`')
    ? text.replace(FENCED, (block, info?: string) =>
        info === undefined || !block.includes('\n') || FOR_HOST.test(info) ? '' : block,
      )
    : text;
