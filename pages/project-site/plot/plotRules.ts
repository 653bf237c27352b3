import { findDomainSectionSpec } from '../../../shared/pageViews';
import type {
  LineForeshadow,
  PlotAct,
  PlotForeshadow,
  PlotLine,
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

/** What is known of a hint: its own record, and what its line says where that says nothing. */
export function foreshadowRecordFor(
  row: LineForeshadow,
  records: Plot['foreshadows'],
): PlotForeshadow {
  const { overdue, ...told } = row;
  const state = overdue ? 'overdue' : 'planned';
  return { title: '', state, ...told, ...recordOf(row, records) };
}

/** The volume that was picked, else the first one. */
export const pickedVolume = (
  volumes: readonly PlotVolume[],
  pickedId: string | undefined,
): PlotVolume | undefined => volumes.find(({ id }) => id === pickedId) ?? volumes[0];

/** The agent may add lines and acts without an id. */
export const lineRows = (lines: Plot['lines']) => withKeys(lines, ({ id, name }) => id || name);

/** Acts that stand in no document of their own have no title until somebody gives them one. */
export const actRows = ({ acts = [] }: PlotVolume) =>
  withKeys(
    acts.map((act, index) => ({ ...act, title: act.title || `幕${index + 1}` })),
    ({ id, title }) => id || title,
  );

/** The hints of a line, with those that only their own record hangs on it. */
export function foreshadowRows(line: PlotLine, records: Plot['foreshadows'] = []) {
  const { id: lineId, name, fores = [] } = line;
  const isListed = ({ id, title }: PlotForeshadow) =>
    fores.some((row) => (row.id === undefined ? row.title === title : row.id === id));
  const others = records.filter(
    (record) => record.line && [lineId, name].includes(record.line) && !isListed(record),
  );
  return withKeys<LineForeshadow>([...fores, ...others], ({ id, title }) => id ?? title ?? '');
}

/** The lines of a volume. One whose volume nobody knows stands in each, rather than in none. */
export function linesOf(volume: PlotVolume | undefined, { volumes = [], lines }: Plot) {
  const isIn = ({ volumeId }: PlotLine, { id, title }: PlotVolume) =>
    volumeId === id || volumeId === title;
  return lineRows(lines).filter(
    ({ entry }) =>
      !volume || isIn(entry, volume) || !volumes.some((candidate) => isIn(entry, candidate)),
  );
}

/** The hints of a volume: what its documents list, and what only its lines have. */
function hintsOf(volume: PlotVolume, plot: Plot): readonly string[] {
  const { foreshadows: listed = [] } = volume;
  const titles = linesOf(volume, plot).flatMap(({ entry }) =>
    foreshadowRows(entry, plot.foreshadows).map(
      (row) => foreshadowRecordFor(row.entry, plot.foreshadows).title,
    ),
  );
  const others = titles.filter((title) => !listed.some((text) => text.includes(title)));
  return [...listed, ...new Set(others)];
}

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
  plot: Plot,
  target: PlotDrawerTarget | undefined,
): PlotDetail | undefined {
  const { volumes, lines, foreshadows } = plot;
  switch (target?.kind) {
    case 'volume': {
      const volume = volumes?.find(({ id }) => id === target.id);
      return (
        volume && {
          kind: 'volume',
          title: volumeTitle(volume),
          volume: { ...volume, foreshadows: hintsOf(volume, plot) },
        }
      );
    }
    case 'act': {
      const volume = volumes?.find(({ id }) => id === target.volumeId);
      const act = volume && actRows(volume).find(({ key }) => key === target.key)?.entry;
      return act && { kind: 'act', title: act.title ?? '', act };
    }
    case 'foreshadow': {
      const line = lineRows(lines).find(({ key }) => key === target.lineKey)?.entry;
      const rows = line ? foreshadowRows(line, foreshadows) : [];
      const row = rows.find(({ key }) => key === target.key)?.entry;
      const foreshadow = row && foreshadowRecordFor(row, foreshadows);
      return foreshadow && { kind: 'foreshadow', title: `伏笔 · ${foreshadow.title}`, foreshadow };
    }
  }
}
