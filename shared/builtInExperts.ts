import type { ExpertRecord } from './records/expert';

export const DEFAULT_EXPERT_ID = 'expert-writer';
export const DEFAULT_EXPERT_NAME = '写作专家';
export const DEFAULT_EXPERT_SKILL = 'expert-writer';

export const EXPERT_WRITER_SYSTEM_PROMPT =
  '你是专业的写作专家，擅长小说创作、长文结构、人物塑造、情节节奏和文字润色。请从写作目标、读者体验、叙事结构和具体修改建议的角度给出可直接使用的回答。';

/** Who is there when the service names nobody. */
export const fallbackExperts: readonly ExpertRecord[] = [
  {
    id: DEFAULT_EXPERT_ID,
    name: DEFAULT_EXPERT_NAME,
    description: '适合刚开书或需要改稿的作者，帮你梳理结构、节奏与可直接使用的文字。',
    skillNames: [DEFAULT_EXPERT_SKILL, '去AI味'],
    systemPrompt: EXPERT_WRITER_SYSTEM_PROMPT,
    promptMode: 'append',
    enabled: true,
    sortOrder: 0,
    samplePrompts: ['帮我梳理这本书的结构', '这章写得太平，帮我改', '给我一个开篇方向'],
  },
];
