import type { ChatModel } from '../../../shared/records/aiAccess';
import type { RunReference } from '../../../shared/records/run';

/** "在读 3.2万": how many people read a book of the library. */
export function readerCountLabel(count: number | undefined): string {
  if (count === undefined || !Number.isFinite(count) || count <= 0) return '';
  if (count < 10_000) return `在读 ${Math.round(count)}`;
  const inTenThousands = count / 10_000;
  const rounded = inTenThousands >= 100 ? Math.round(inTenThousands) : inTenThousands.toFixed(1);
  return `在读 ${Number(rounded)}万`;
}

export function lineRangeLabel({ range }: Pick<RunReference, 'range'>): string {
  if (!range) return '';
  const { startLine, endLine } = range;
  return startLine === endLine ? `L${startLine}` : `L${startLine}-L${endLine}`;
}

type ModelCapabilities = Pick<
  NonNullable<ChatModel['capabilities']>,
  'image' | 'contextWindow' | 'reasoning'
>;

export function modelCapabilityTags(capabilities: ModelCapabilities | null | undefined): string[] {
  if (!capabilities) return [];
  const { image, contextWindow, reasoning } = capabilities;
  const context =
    contextWindow >= 1_000_000
      ? '1M 上下文'
      : contextWindow >= 200_000 && `${Math.round(contextWindow / 1000)}K 上下文`;
  return [image && '可读图', context, reasoning && '支持推理'].filter((tag) => tag !== false);
}
