/** How narrow and how wide the author may make each column, in pixels. */
export const SIDEBAR_WIDTH = { min: 180, max: 360 };
export const RIGHT_PANEL_WIDTH = { min: 380, max: 880 };
export const FILE_TREE_WIDTH = { min: 200, max: 420 };
