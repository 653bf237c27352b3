import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { writeMissingDocument } from '../disk/documents';
import { writtenStory } from './placeholders';

export const SCRIPT_FOLDER = '05-剧本';
const FOLDERS = [SCRIPT_FOLDER, '06-镜头意图表', '07-审稿', '08-交付', '资料'];

export const DRAMA_SHEET = '00-创作总表.md';

/** The folders and the first document of a short drama. What the author already has stays. */
export async function ensureDramaSkeleton(
  folder: string,
  name: string,
  description: string,
): Promise<void> {
  await Promise.all(FOLDERS.map((child) => mkdir(join(folder, child), { recursive: true })));
  await writeMissingDocument(
    join(folder, DRAMA_SHEET),
    sheet(name, writtenStory(description) ?? '待补充'),
  );
}

const sheet = (name: string, summary: string): string => `# ${name}

## 项目信息

- 类型：短剧剧本
- 一句话：${summary}
- 平台：
- 集数：
- 单集时长：75-80 秒
- 画幅：9:16 / 1080×1920 / 24fps

## 关键决定

（平台、受众、题材、付费墙、结局；由主 Agent 每轮维护）

## 文件索引

以下为默认工作流。项目总控按文件角色识别，目录与文件名可以改；
要固定自己的目录，可在 \`.inkloom/drama.json\` 里写 roles 映射。

- \`01-市场定位.md\`：平台、受众、题材、生产模式、规格、卖点、标题
- \`02-对标拆解.md\`：3-5 部对标剧的结构与招式
- \`03-故事核.md\`：一句话、情感契约、信息差、结局、冲突源
- \`03-人物关系与人物卡.md\`：角色 ID、功能位、欲望/阻碍/秘密、视觉锚点
- \`03-场景与视觉.md\`：主场景、空景锚点、视觉规则
- \`04-分集卡点表.md\`：逐集冲突/转折/卡点、镜头预算、台词预算
- \`05-剧本/EP001.md\`：人读剧本
- \`06-镜头意图表/EP001.md\`：A→B 交接合同（12 字段）
- \`07-审稿/EP001-审稿.md\`：单集质检
- \`08-交付/\`：五份交付文件

## 进度

- 当前阶段：立项
- 已完成集数：0
- 待办：先做市场定位与对标拆解
`;
