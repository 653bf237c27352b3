const THREAD = 1;
const EDITOR = 2;

/**
 * Ready prompts, above the composer of a conversation and beside a selected passage. They stand there for
 * novels and for short dramas.
 */
export const promptShortcuts = [
  {
    id: 'go-on',
    title: '接着写',
    prompt: '读一下大纲或分集表，再读最近写好的部分，写出下一章或下一集，保持现有的语气。',
    page: THREAD,
  },
  {
    id: 'check-consistency',
    title: '查前后矛盾',
    prompt: '检查最近写好的部分和设定、人物文档有没有矛盾，列出原文位置，先不要改。',
    page: THREAD,
  },
  {
    id: 'ending-hook',
    title: '加强结尾',
    prompt: '给最新一章或最新一集的结尾写三个不同的悬念，说明各自会把故事带向哪里。',
    page: THREAD,
  },
  { id: 'polish', title: '润色', prompt: '润色这一段，保留原意和语气，不要加长。', page: EDITOR },
  { id: 'shorten', title: '精简', prompt: '删掉这一段里多余的话，保留关键信息。', page: EDITOR },
  {
    id: 'expand',
    title: '扩写',
    prompt: '把这一段写得更具体，多写动作和细节，少写感受。',
    page: EDITOR,
  },
].map((shortcut, sortOrder) => ({ ...shortcut, targets: 'pc', enabled: true, sortOrder }));
