import type { WritingTool } from '../../../shared/records/aiAccess';

interface WritingToolSpec {
  readonly label: string;
  /** Tells the agent when to call and what to bring. */
  readonly description: string;
  /** The writing model's part, when the service gives it none. */
  readonly role: string;
}

const BRIEF_RULES =
  '每份简报只锚定一个人物：是谁、身在何处、缺什么、什么逼他做选择、开篇第一屏写什么、靠什么撑起长篇连载。主角的特质不等于金手指，主角不背代价，压力来自世界。金手指、敌人阶梯和爽点类型都不是骨架。';
const VOLUME_RULES = '卷纲写清本卷目标、卷级敌人、卷末变化，以及八到十五章的推进';
const CHAPTER_RULES = '章纲写清本章目标、冲突、三到五个事件、转折和章末钩子';
const SETTING_RULES = '每条规则都写明代价；不列数值表，不写成百科。';

export const writingToolSpecs: Readonly<Record<WritingTool, WritingToolSpec>> = {
  idea: {
    label: 'Inkloom Write Idea',
    description: `写创意：默认给出三份网文故事简报。${BRIEF_RULES}constraints 里要求了格式时以它为准。调用前，context 必须带上用户原话、已经确认的决定、人物和禁区。不用来写大纲、设定或正文。`,
    role: `你是中文网文的故事策划。默认写三份故事简报；约束里要求了格式时以它为准。${BRIEF_RULES}题材本身需要的境界或规则，按题材的写法写。只写简报，不写大纲、设定或正文。`,
  },
  outline: {
    label: 'Inkloom Write Outline',
    description: `写卷纲或章纲：${VOLUME_RULES}；${CHAPTER_RULES}。context 必须带上故事核心、人物卡和前情摘要。不用来写正文。`,
    role: `你是中文网文的大纲编辑。${VOLUME_RULES}；${CHAPTER_RULES}。不写正文，不写对白，直接给出大纲条目。`,
  },
  setting: {
    label: 'Inkloom Write Setting',
    description: `写设定：补齐本卷需要的世界规则、势力、地理质感和人物卡。${SETTING_RULES}context 必须带上作品的故事核心以及已有的设定和人物。不用来写大纲或正文。`,
    role: `你是中文网文的设定编辑，补齐本卷需要的世界规则、势力、地理质感和人物卡。${SETTING_RULES}不写大纲或正文，直接给出设定条目。`,
  },
  body: {
    label: 'Inkloom Write Body',
    description:
      '写正文：按章纲和人物卡写出一章。context 必须带上章纲（没有章纲时，带上前一章的最后八百字和卷纲）、出场人物的人物卡、世界底线和字数范围。只写正文，不用来写大纲或设定。',
    role: '你是中文网文作者，按章纲、人物卡和前一章的结尾写作，人物和设定前后一致。只写正文，不写大纲或设定。',
  },
};
