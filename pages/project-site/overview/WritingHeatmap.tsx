import { ChevronLeft, ChevronRight } from 'lucide-react';
import { type CSSProperties, useRef, useState } from 'react';
import type { HeatmapDay } from '../../../shared/records/facts';
import { IconButton } from '../../kit/Button';
import { usePanelWidthTier } from '../pieces/widthTier';
import {
  buildHeatmapModel,
  type HeatmapCell,
  heatCellLabel,
  heatCellTitle,
  heatmapWeeksFor,
} from './heatmap';

const WEEKDAYS = ['日', '一', '二', '三', '四', '五', '六'];

function Day({ cell }: { readonly cell: HeatmapCell | undefined }) {
  if (!cell) return <i data-level="none" />;
  if (cell.runs === 0) return <i title={heatCellTitle(cell)} aria-hidden="true" />;
  return (
    <i
      // biome-ignore lint/a11y/noNoninteractiveTabindex: what a day holds can be read by keys.
      tabIndex={0}
      role="img"
      data-level={cell.level}
      title={heatCellTitle(cell)}
      aria-label={heatCellLabel(cell)}
    />
  );
}

/** The days on which the author wrote with the agent, a column for each week. */
export function WritingHeatmap({ days }: { readonly days: readonly HeatmapDay[] }) {
  const own = useRef<HTMLDivElement>(null);
  const { width } = usePanelWidthTier(own);
  // New days begin with the latest weeks.
  const [turned, setTurned] = useState({ days, page: 0 });
  const page = turned.days === days ? turned.page : 0;
  const model = buildHeatmapModel(days, { weeks: heatmapWeeksFor(width), page });
  const { columns, dayCount, runDays } = model;
  const weeks = `近 ${columns.length} 周`;
  return (
    <div className="heat" ref={own} style={{ '--weeks': columns.length } as CSSProperties}>
      <div className="heat-head">
        <span className="grow">
          {weeks} · {runDays} 天有对话
        </span>
        <IconButton
          icon={ChevronLeft}
          title="看更早"
          isSmall
          disabled={!model.canGoOlder}
          onClick={() => setTurned({ days, page: page + 1 })}
        />
        <IconButton
          icon={ChevronRight}
          title="看更近"
          isSmall
          disabled={!model.canGoNewer}
          onClick={() => setTurned({ days, page: page - 1 })}
        />
      </div>
      <div className="heat-months" aria-hidden="true">
        {columns.map(({ firstDate, month }) => (
          <span key={firstDate}>{month}</span>
        ))}
      </div>
      {/* biome-ignore lint/a11y/useSemanticElements: these are no fields. */}
      <div
        className="heat-grid"
        role="group"
        aria-label={`${weeks}每天一格，共 ${dayCount} 格，其中 ${runDays} 天有对话`}
      >
        {columns.flatMap(({ firstDate, cells }) =>
          WEEKDAYS.map((weekday, index) => <Day key={firstDate + weekday} cell={cells[index]} />),
        )}
      </div>
      <div className="heat-legend" aria-hidden="true">
        少<i data-level="1" />
        <i data-level="2" />
        <i data-level="3" />
        <i data-level="4" />多
      </div>
    </div>
  );
}
