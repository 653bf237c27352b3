/** The theme's colours for factions; records hold these references, never a colour of their own. */
export const FACTION_COLOR_VARS = [
  'var(--ps-faction-1)',
  'var(--ps-faction-2)',
  'var(--ps-faction-3)',
  'var(--ps-faction-4)',
  'var(--ps-faction-5)',
  'var(--ps-faction-6)',
  'var(--ps-faction-7)',
  'var(--ps-faction-8)',
] as const;

export type FactionColor = (typeof FACTION_COLOR_VARS)[number];

/** The colour of the faction at a place in its list; after the eighth they begin again. */
export function factionColorVar(index: number): FactionColor {
  const count = FACTION_COLOR_VARS.length;
  return FACTION_COLOR_VARS[((index % count) + count) % count] ?? FACTION_COLOR_VARS[0];
}
