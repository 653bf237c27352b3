import { clamp } from '../../shared/numbers';
import { FILE_TREE_WIDTH } from '../stores/columnLimits';

/** The tree floats over the document: it never gets wider than the panel leaves room for. */
export function clampFileTreeWidth(width: number, panelWidth: number): number {
  const { min, max } = FILE_TREE_WIDTH;
  return clamp(width, min, Math.max(min, Math.min(max, panelWidth - 16)));
}
