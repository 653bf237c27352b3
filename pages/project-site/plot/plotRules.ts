import { findDomainSectionSpec } from '../../../shared/pageViews';
import type {
  LineForeshadow,
  PlotAct,
  PlotForeshadow,
  PlotVolume,
  ProjectArchive,
} from '../../../shared/records/archive';
import { withKeys } from '../pieces/withKeys';

export type Plot = NonNullable<ProjectArchive['plot']>;

export const volumeTitle = ({ title = '', subtitle }: PlotVolume): string =>
  subtitle ? `${title} · ${subtitle}` : title;

export const plotSectionTitle = (id: string): string =>
  findDomainSectionSpec('plot', id)?.label ?? '';

export const FORESHADOW_STATE_LABELS = {
  overdue: '已超期',
  progress: '推进中',
  planned: '计划中',
} as const;

const recordOf = (row: LineForeshadow, records: Plot['foreshadows']) =>
  row.id === undefined ? undefined : records?.find(({ id }) => id === row.id);

export const isForeshadowOverdue = (row: LineForeshadow, records: Plot['foreshadows']): boolean =>
  row.overdue === true || recordOf(row, records)?.state === 'overdue';

/** What is known of a hint: its own record, else what its line says of it. */
export const foreshadowRecordFor = (
  row: LineForeshadow,
  records: Plot['foreshadows'],
): PlotForeshadow =>
  recordOf(row, records) ?? {
    id: row.id,
    title: row.title ?? '',
    inChapter: row.inChapter,
    outChapter: row.outChapter,
    state: row.overdue ? 'overdue' : 'planned',
  };

/** The volume that was picked, else the first one. */
export const pickedVolume = (
  volumes: readonly PlotVolume[],
  pickedId: string | undefined,
): PlotVolume | undefined => volumes.find(({ id }) => id === pickedId) ?? volumes[0];

/** The agent may add lines and acts without an id. */
export const lineRows = (lines: Plot['lines']) => withKeys(lines, ({ id, name }) => id || name);

export const actRows = ({ acts }: PlotVolume) =>
  withKeys(acts, ({ id, title = '' }) => id || title);

export const foreshadowRows = (fores: readonly LineForeshadow[] | undefined) =>
  withKeys(fores, ({ id, title }) => id ?? title ?? '');

/** What the drawer is about. The archive may change while it is open. */
export type PlotDrawerTarget =
  | { readonly kind: 'volume'; readonly id: string }
  | { readonly kind: 'act'; readonly volumeId: string; readonly key: string }
  | { readonly kind: 'foreshadow'; readonly lineKey: string; readonly key: string };

export type PlotDetail =
  | { readonly kind: 'volume'; readonly title: string; readonly volume: PlotVolume }
  | { readonly kind: 'act'; readonly title: string; readonly act: PlotAct }
  | { readonly kind: 'foreshadow'; readonly title: string; readonly foreshadow: PlotForeshadow };

/** What the archive says now of the drawer's subject; nothing when that is gone. */
export function plotDetail(
  { volumes, lines, foreshadows }: Plot,
  target: PlotDrawerTarget | undefined,
): PlotDetail | undefined {
  switch (target?.kind) {
    case 'volume': {
      const volume = volumes?.find(({ id }) => id === target.id);
      return volume && { kind: 'volume', title: volumeTitle(volume), volume };
    }
    case 'act': {
      const volume = volumes?.find(({ id }) => id === target.volumeId);
      const act = volume && actRows(volume).find(({ key }) => key === target.key)?.entry;
      return act && { kind: 'act', title: act.title ?? '', act };
    }
    case 'foreshadow': {
      const line = lineRows(lines).find(({ key }) => key === target.lineKey)?.entry;
      const row = foreshadowRows(line?.fores).find(({ key }) => key === target.key)?.entry;
      const foreshadow = row && foreshadowRecordFor(row, foreshadows);
      return foreshadow && { kind: 'foreshadow', title: `伏笔 · ${foreshadow.title}`, foreshadow };
    }
  }
}
