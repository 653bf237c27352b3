import { isActiveDeconstructionPhase } from '../../../shared/bookDeconstructionProgress';
import { groupBy } from '../../../shared/groupBy';
import type { BookLedger, LedgerRun } from '../../../shared/records/bookLedger';
import type { DeconstructionStatus } from '../../../shared/records/deconstruction';
import { inNameOrder } from '../../../shared/sorting';
import { coverageOf, rangeText } from './coverageTexts';

export interface RunOutcome {
  readonly key:
    | 'interrupted'
    | 'failed'
    | 'stopped'
    | 'running'
    | 'no-output'
    | 'partial'
    | 'completed';
  readonly label: string;
  readonly headline: string;
  readonly tone: 'success' | 'warning' | 'danger' | 'neutral';
}

/** How a run ended; what speaks against its results comes first. All of the page goes by it. */
export function runOutcome({
  interrupted,
  phase,
  batches,
  artifactCount = 0,
}: Pick<LedgerRun, 'interrupted' | 'phase' | 'batches' | 'artifactCount'>): RunOutcome {
  const { total = 0, completed = 0, passed = 0, failed = 0, partial = 0 } = batches ?? {};
  const hasOutput = completed + artifactCount > 0;
  if (interrupted) {
    return {
      key: 'interrupted',
      label: '已被中断',
      headline: '这次拆解被应用重启中断了，已完成的批次与产物都保留。',
      tone: 'warning',
    };
  }
  if (phase === 'failed') {
    return {
      key: 'failed',
      label: '拆解失败',
      headline: hasOutput
        ? '这次拆解没能跑完，已产出的部分保留在版本目录里。'
        : '这次拆解没有产出成品，具体原因点上面的感叹号查看。',
      tone: 'danger',
    };
  }
  if (phase === 'cancelled') {
    return {
      key: 'stopped',
      label: '已停止',
      headline: '这次拆解被你停止了，已通过的批次与检查点都保留。',
      tone: 'warning',
    };
  }
  if (isActiveDeconstructionPhase(phase)) {
    return {
      key: 'running',
      label: '进行中',
      headline: '这次拆解还在运行，下面的覆盖范围与产物会继续增加。',
      tone: 'neutral',
    };
  }
  if (total > 0 && !hasOutput) {
    return {
      key: 'no-output',
      label: '没有产出',
      headline:
        '这次运行没有产出任何成品：在入口校验阶段就停了，没有走到生成模块。具体原因点上面的感叹号查看。',
      tone: 'danger',
    };
  }
  // One that broke off may have left no word of itself.
  const unread = Math.max(failed + partial, total - passed);
  if (unread > 0) {
    return {
      key: 'partial',
      label: '部分完成',
      headline: `有 ${unread} 个批次没通过检查，这部分结论还不能直接用。`,
      tone: 'warning',
    };
  }
  return {
    key: 'completed',
    label: '已完成',
    headline: '这次拆解已跑完，产物可以直接查看或导入写作项目。',
    tone: 'success',
  };
}

/** Why a run that the page followed came to its end early. */
export interface StopState {
  readonly kind: 'interrupted' | 'stopped' | 'failed';
  readonly label: string;
  readonly headline: string;
  readonly tone: 'warning' | 'danger';
  readonly detail?: string;
}

export function stopStateOf({
  interrupted,
  phase,
  completedBatches = 0,
  totalBatches = 0,
  error = '',
}: Pick<DeconstructionStatus, 'phase'> & Partial<DeconstructionStatus>): StopState {
  if (interrupted) {
    return {
      kind: 'interrupted',
      label: '已被中断',
      headline:
        '上次退出应用时这次运行被中断，进程已经不在了，进度不会再自己往前走。已完成的批次与产物都保留。',
      tone: 'warning',
      detail: `进度停在 ${completedBatches}/${totalBatches} 批。`,
    };
  }
  if (phase === 'cancelled') {
    return {
      kind: 'stopped',
      label: '已停止',
      headline: '这次拆解是你自己停下的。已通过的批次、检查点与已产出的文件都留着。',
      tone: 'warning',
    };
  }
  return {
    kind: 'failed',
    label: '运行失败',
    headline: '这次运行没有跑出可用的成品。具体原因点上面的感叹号查看，完整过程在运行日志里。',
    tone: 'danger',
    ...(error.trim() && { detail: error.trim() }),
  };
}

const ROOT_GROUP = '根目录';

const topFolder = (path: string): string =>
  path.includes('/') ? path.slice(0, path.indexOf('/')) : ROOT_GROUP;

/** The modules first, then what the run noted for itself, and at last the files beside the folders. */
const rankOf = (name: string) => (name === ROOT_GROUP ? 2 : Number(name.startsWith('_')));

export const sortedGroups = (paths: readonly string[]) =>
  inNameOrder([...groupBy(paths, topFolder)], ([name]) => name)
    .map(([name, files]) => ({ name, files: inNameOrder(files, (path) => path) }))
    .sort((a, b) => rankOf(a.name) - rankOf(b.name));

const PROFILES = { standard: '快速档', deep: '精读档', outline: '骨架档' };

export type DeconstructionReportView = NonNullable<ReturnType<typeof buildReportView>>;

/** What came of a run: the one that is meant, else the last one of the book. */
export function buildReportView(
  ledger: BookLedger | null,
  runId: string | null,
  paths: readonly string[],
) {
  const runs = ledger?.deconstruction.runs ?? [];
  const run = runs.find((candidate) => candidate.runId === runId) ?? runs.at(-1);
  if (!ledger || !run) return null;
  const { scope, formerScope, batches, processingProfile } = run;
  const { focusDimensions = [], warnings = [] } = run;
  const { failed = 0, partial = 0 } = batches ?? {};
  return {
    ...coverageOf(ledger),
    outcome: runOutcome(run),
    error: run.error,
    isForced: run.qualityOverride === true,
    scopeLabel: scope ? rangeText(scope.from, scope.to) : '范围未知',
    formerScopeLabel: formerScope ? rangeText(formerScope.from, formerScope.to) : '',
    chapterCount: scope ? Math.max(0, scope.to - scope.from + 1) : 0,
    profileLabel: (processingProfile && PROFILES[processingProfile]) ?? '档位未知',
    focusLabel: focusDimensions.join('、') || '完整维度',
    batchLabel: batches ? `${batches.completed}/${batches.total} 批完成` : '批次未知',
    blockedLabel: failed + partial > 0 ? `${failed} 批失败 · ${partial} 批部分通过` : '',
    artifactGroups: sortedGroups(paths),
    artifactCount: paths.length,
    warnings: [...new Set([...ledger.source.warnings, ...warnings])],
  };
}
