import { DRAMA_ROLE_ORDER } from '../../../shared/dramaRoles';

const LAYOUT = `当前项目是短剧剧本项目，默认按「A 组剧本包」组织；项目总控档案不写死文件名。
- \`00-创作总表.md\`：项目信息、关键决策、文件索引、进度、降级记录
- \`01-市场定位.md\`：平台、受众、题材、制作方式、规格、卖点、片名
- \`02-对标拆解.md\`：3-5 部对标剧的九项结构、AI 可做到的程度、手法与避坑
- \`03-故事核.md\`、\`03-人物关系与人物卡.md\`、\`03-场景与视觉.md\`：故事核；人物关系与人物卡；场景与视觉
- \`04-分集卡点表.md\`：每集的冲突、反转与悬念、镜头预算、台词预算、钩子台账
- \`05-剧本/EP001.md\`：单集的人读剧本；全剧合订在 \`05-剧本/全剧剧本.md\`
- \`06-镜头意图表/EP001.md\`：单集从 A 组交给 B 组的契约，12 个字段
- \`07-审稿/EP001-审稿.md\`：单集质检；全剧报告在 \`07-审稿/全剧审稿报告.md\`
- \`08-交付/\`：剧本包说明、一句话故事与卖点、人物小传汇总、全剧台词统计、平台合规自查
- \`资料/\`：市场、对标、调研与 AI 短剧资料
以上是默认路径，不是固定契约：总控档案按角色（剧本、镜头意图、人物、分集、审稿、交付）识别文件。
作者已有自己的目录和文件名时沿用原样，不为了对齐默认路径搬动文件；确实需要固定映射时，写进 \`.inkloom/drama.json\`，例如 \`{"roles":{"script":["第一季/"],"beats":["大纲/分集.md"]}}\`。角色名有 ${DRAMA_ROLE_ORDER.join('、')}；写了的角色只认列出的文件，没写的照常识别。`;

const CONSTRAINTS = `短剧剧本硬约束（不满足就改，不要解释）：
- 单集时长 75-80 秒（允许 60-90 秒）；每集 12-13 个镜头（允许 10-14 个）；单镜头 3-8 秒
- 每集 1 个主场景（最多 2 个）；每集 3 个主要人物（最多 4 个）
- 每个镜头只有一个动作；单句台词不超过 12 字（最多 15 字）；每集台词合计 70-80 字
- 画面 9:16，1080×1920，24fps`;

/** What an author may ask for, and the skill that does it. */
const SKILLS = {
  'kel-drama-market': '选题/平台/题材/卖点/集数',
  'kel-drama-decon': '拆对标/拉片',
  'kel-drama-story': '故事核/人物/关系/结局/场景',
  'kel-drama-beats': '分集/卡点/付费墙/前 10 集',
  'kel-drama-script': '写剧本/写第 N 集',
  'kel-drama-shotintent': '拆镜头/镜头意图/交给 AI 做',
  'kel-drama-review': '审剧本/审镜头/打分',
  'kel-drama-delivery': '打包/交付',
  'kel-drama-workbench': '新建/导入/续写/状态重建',
  'kel-drama-research': '查资料',
};

export const dramaSkillNames: readonly string[] = Object.keys(SKILLS);

const ROUTES = [
  '按请求选择 A 组 Skill；没有对应 Skill 时，按同一标准直接完成：',
  ...Object.entries(SKILLS).map(([skill, requests]) => `- ${requests}：\`${skill}\``),
].join('\n');

/** How a short-drama project is laid out and what an episode may hold. */
export const buildShortDramaRequirementsBlock = (): string =>
  [
    LAYOUT,
    CONSTRAINTS,
    ROUTES,
    '这一期只交剧本包，不写首帧 prompt、不做抽卡、不做配音与剪辑。',
  ].join('\n\n');

/** What the agent reports for the archive of a short drama at the end of a turn. */
export function buildDramaProjectSiteUpdateGuidance(useTool = true): string {
  const way = useTool
    ? '把它们作为 `inkloom_project_site_update` 的参数传入；最终回复里不写 JSON，也不附 `inkloom-project-site` 代码块。'
    : '在最终回复的最末尾附一个 info string 为 `inkloom-project-site` 的围栏代码块，里面就是这份 JSON。';
  return `任务完成后更新这个短剧项目的总控档案。要填三个键：profile、todos、drama。
${way}

profile：\`name\` 填项目名；\`oneLine\` 填一句话故事；\`genre\` 填题材，例如「都市复仇」；\`storyLine\` 用一段话讲完全剧。拿不准的键不写，不要填「待定」「未登记」这类占位词。

todos：一个数组，3-4 条下一步。每条的 \`scope\` 填 \`short\`（本轮建议）或 \`long\`（项目长期）；还有 \`label\` 和 \`prompt\`，prompt 是作者点「执行」后能直接开工的一句话；\`targetPage\` 只能是 \`overview\`、\`settings\`、\`characters\`、\`episodes\`、\`script\` 之一。

drama：\`statusNote\` 用一句话说明当前阶段；\`decisions\` 是关键决策列表，每项为 \`{ label, value }\`，例如平台、集数、付费墙、结局。

做了海报或封面时另带 \`cover\`：图片在项目里的相对路径，限 PNG、JPG、WebP、GIF，概览会显示它。其他时候不带。

只写这一轮真正变化的键；没变化就省略。`;
}
