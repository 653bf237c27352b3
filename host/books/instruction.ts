import { inOneLine } from '../../shared/paths';
import type { DeconstructionConfig } from './runFiles';

/** The author goes on although it is unsure where chapters begin: else the agent would stop there. */
const FORCED = [
  '',
  '【本次为强制拆解】用户已知晓分章边界未收敛（manifest 的 agentArbitrationRequired / confidence 未过入口门槛），并明确选择继续。',
  '请按 book-decon 的「强制拆解」分支执行：不得再以「边界置信」为由中止；同时在成品（根 索引.md 与 CHANGELOG.md）中如实标注本次为强制拆解、列出被接受的风险，证据层里凡锚点落在边界存疑处的，一律标注「待复核」。',
];

export function buildDeconstructionInstruction(
  bookName: string,
  { scope, focusDimensions, processingProfile, qualityOverride }: DeconstructionConfig,
  totalBatches: number,
): string {
  const range = scope.type === 'full' ? '全书' : `第 ${scope.from} 到 ${scope.to} 章`;
  return [
    `根据拆书配置，对《${inOneLine(bookName)}》进行深度拆解。`,
    `拆解重点：${focusDimensions.join('、') || '完整维度'}`,
    `覆盖章节范围：${range}`,
    `处理档位：${processingProfile}（预计 ${totalBatches} 批）`,
    ...(qualityOverride ? FORCED : []),
    '',
    '合并章节索引和章节文件已就绪。请查阅 SKILL.md 按规程拆解。',
  ].join('\n');
}
