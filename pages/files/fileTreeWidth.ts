import { clamp } from '../stores/settingFields';

/** The tree floats over the document: it never gets wider than the panel leaves room for. */
export const clampFileTreeWidth = (width: number, panelWidth: number): number =>
  clamp(width, 200, Math.max(200, Math.min(420, panelWidth - 16)));
