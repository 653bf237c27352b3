import { Amphora, Castle, Flag, LandmarkIcon, type LucideIcon, MapPin } from 'lucide-react';
import { factionColorVar } from '../../../lib/worldMap';
import type { Landmark, WorldFaction } from '../../../shared/records/archive';

interface LandmarkKind {
  readonly label: string;
  readonly icon: LucideIcon;
}

const PIN: LandmarkKind = { label: '标记', icon: MapPin };

const LANDMARK_KINDS: Readonly<Record<string, LandmarkKind | undefined>> = {
  city: { label: '城市', icon: Castle },
  shrine: { label: '圣地', icon: LandmarkIcon },
  ruin: { label: '遗迹', icon: Amphora },
  site: { label: '地点', icon: Flag },
};

export const landmarkKindOf = ({ kind = 'pin' }: Landmark): LandmarkKind =>
  LANDMARK_KINDS[kind] ?? PIN;

/** Who holds a land, with the colour of their place in the map's own list. */
export function holderOf(
  factions: readonly WorldFaction[] | undefined,
  key: string | undefined,
): { readonly label: string | undefined; readonly color: string } | undefined {
  const place = factions?.findIndex((faction) => faction.key === key) ?? -1;
  return place < 0 ? undefined : { label: factions?.[place]?.label, color: factionColorVar(place) };
}
