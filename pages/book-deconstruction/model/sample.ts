/*
 * Builds a finished example deconstruction from a fixed book of two volumes, along with the texts
 * shown for it. The book goes through the draft and plan functions of `setup`, and the resulting
 * record is then marked as done in full. The run log and the artifact pages are derived from
 * whatever record the caller hands in, so they follow its scope, focus and batch counts, and the
 * log is itself one of the pages. The sample's dates are constants, so building it twice gives the
 * same record.
 */
import { FOCUS_DIMENSION_LABELS } from '../../../shared/records/deconstruction';
import type { ArtifactFile } from './artifacts';
import { anchorsOf } from './chapters';
import { buildDeconstructionRecord } from './deconstructions';
import type { DeconstructionRecord, ReferenceBook } from './records';
import { SAMPLE_PAGES } from './samplePages';
import { planDraft, resetDraftForBook } from './setup';

const CREATED_AT = '2026-09-01T00:00:00.000Z';
const GENERATED_AT = '2026-09-01T09:00:00.000Z';

const volume = (number: number, chapterCount: number, wordCount: number) => ({
  assetId: `reborn-ai-asset-${number}`,
  fileName: `重生之我用AI写小说·第${number}卷.txt`,
  volumeName: `重生之我用AI写小说·第${number}卷`,
  chapterCount,
  wordCount,
  fingerprint: '',
  uploadedAt: CREATED_AT,
});

const SAMPLE_BOOK: ReferenceBook = {
  id: 'reborn-ai',
  title: '重生之我用 AI 写小说',
  createdAt: CREATED_AT,
  assets: [volume(1, 120, 360_000), volume(2, 96, 288_000)],
};

/** A finished deconstruction to look at, for authors who have none yet. */
export function buildSampleRecord(): DeconstructionRecord {
  // The reset draft brings both volumes and the range 'all', so the scope is 120 + 96 = 216
  // chapters. The name and the full focus list must follow the spread, or the defaults would
  // replace them.
  const draft = {
    ...resetDraftForBook(SAMPLE_BOOK),
    taskName: `${SAMPLE_BOOK.title} · 完整拆解样板`,
    focus: FOCUS_DIMENSION_LABELS,
  };
  const plan = planDraft(draft, SAMPLE_BOOK);
  // `completedBatches` has to follow the spread to win over the builder's own value. Without a
  // ledger the 216 chapters are cut in thirties, which gives 8 batches, all of them done.
  return {
    ...buildDeconstructionRecord(SAMPLE_BOOK, draft, plan, 'sample-complete-run', GENERATED_AT),
    completedBatches: plan.batches,
    sample: { skillVersion: 'kel-decon 1.3 · kel-decon-dimension 1.1', generatedAt: GENERATED_AT },
  };
}

/**
 * Derives equal slices from the batch count alone: 216 chapters in 8 batches give a size of 27, so
 * 1–27, 28–54 and at last 190–216. Rounding up can overshoot, hence the cap at the end of the
 * scope: 61 chapters in 3 batches end with 43–61.
 */
function sliceBatches({ scope, totalBatches }: DeconstructionRecord) {
  const size = Math.max(1, Math.ceil(scope.chapterCount / totalBatches));
  return Array.from({ length: totalBatches }, (_batch, index) => {
    const start = scope.start + index * size;
    return { index: index + 1, start, end: Math.min(start + size - 1, scope.end) };
  });
}

const READ_BEFORE = {
  anew: ['无：启动前扫描书库目录为空，按全新拆解处理。'],
  continued: [
    '索引.md',
    'CHANGELOG.md',
    '_log/运行日志.md（父版本）',
    '本次范围相关模块文件：剧情库/索引.md、角色与势力库/总表与版图.md、力量与战斗/力量体系.md',
  ],
};

export function buildSampleRunLog(
  record: DeconstructionRecord,
  done = record.completedBatches,
): string {
  const { volumeLabels, assetIds, scope, totalBatches, focus, baseRecordId } = record;
  const anchors = anchorsOf(record);
  // The focus is asked first, so a dimension outside it is not reported as passed even when the
  // run is complete.
  const checked = (label: string) => {
    if (!focus.includes(label)) return '未纳入本次重点';
    if (done >= totalBatches) return '已通过';
    return done > 0 ? `部分完成（已完成 ${done}/${totalBatches} 批）` : '未运行';
  };
  return [
    `覆盖资产：${volumeLabels.join('、')}（${assetIds.length} 个 TXT）`,
    `覆盖范围：第 ${scope.start}–${scope.end} 章（共 ${scope.chapterCount} 章，${totalBatches} 批，每批不超过 30 章）`,
    ...(anchors ? [`来源锚点：${anchors}`] : []),
    `关注重点：${focus.join('、') || '完整维度'}`,
    '',
    '## 读取清单',
    ...READ_BEFORE[baseRecordId ? 'continued' : 'anew'].map((line) => `- ${line}`),
    '',
    '## 每批产出',
    ...sliceBatches(record).map(
      ({ index, start, end }) =>
        `- 批次 ${index}（第 ${start}–${end} 章）：${index <= done ? '已产出并写入本次版本目录' : '未运行，等待继续'}`,
    ),
    '',
    '## 检查结果',
    ...FOCUS_DIMENSION_LABELS.map((label) => `- ${label}：${checked(label)}`),
    '',
    '本日志按批追加：它既是给用户看的记录，也是下一次运行盘点已有材料的输入。',
  ].join('\n');
}

const TEMPLATES = {
  profile: 'standard',
  templateVersion: 'sample-1',
  files: [],
  degraded: [],
  note: '示例内容：记录本次使用的模板 id 与版本，以及哪些文件做了降级或待扩展。',
};

export function buildSampleArtifacts(record: DeconstructionRecord): readonly ArtifactFile[] {
  const { bookTitle, volumeLabels, scope, focus, createdAt } = record;
  const anchors = anchorsOf(record);
  const pages = [
    [
      '索引.md',
      '索引',
      `本次关注：${focus.join('、') || '完整维度'}。左侧目录可浏览六模块与收尾文件。正式版将在此链接真实章节和质量报告。`,
    ],
    ...SAMPLE_PAGES,
    ['CHANGELOG.md', '变更记录', `示例记录创建于 ${createdAt}。`],
    ['_meta/templates.json', '模板留痕', JSON.stringify(TEMPLATES, null, 2)],
    ['_log/运行日志.md', '运行日志', buildSampleRunLog(record)],
  ] as const;
  const head = `《${bookTitle}》${volumeLabels.join('、')} 第 ${scope.start}–${scope.end} 章。`;
  return pages.map(([path, title, body]) => ({
    path,
    title,
    content: [
      `# ${title}`,
      '> 示例内容，不是真实拆解产物。',
      head,
      ...(anchors ? [`来源标注：${anchors}。`] : []),
      body,
    ].join('\n\n'),
  }));
}
