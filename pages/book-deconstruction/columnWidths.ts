import { clamp } from '../../shared/numbers';
import type { WorkbenchWidths } from './model/records';
import { WIDTH_LIMITS } from './model/storage';
import { useWorkbench } from './state/workbench';

const MIDDLE = 420;

/** Answers what makes a column as wide as the pointer says, and leaves the middle its room. */
export function resizeColumn(column: keyof WorkbenchWidths, room: number) {
  const { widths } = useWorkbench.getState();
  const other = column === 'list' ? widths.outcome : widths.list;
  const { least, most } = WIDTH_LIMITS[column];
  const limit = Math.max(least, Math.min(most, room - other - MIDDLE));
  const direction = column === 'list' ? 1 : -1;
  return (distance: number) =>
    useWorkbench.setState({
      widths: {
        ...widths,
        [column]: clamp(widths[column] + direction * distance, least, limit),
      },
    });
}
