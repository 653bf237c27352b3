import type { ReactNode } from 'react';
import type {
  Landmark,
  ProjectArchive,
  WorldRegion,
  WorldRule,
  WorldSubrule,
} from '../../../shared/records/archive';
import { Facts, SourceNote } from '../pieces/Facts';
import { MarkdownBlock } from '../pieces/MarkdownBlock';
import { type Keyed, withKeys } from '../pieces/withKeys';
import { holderOf, landmarkKindOf } from './landmarks';

export type Settings = NonNullable<ProjectArchive['settings']>;

/** What of the settings an author has opened. Its text is looked up anew after every update. */
export type OpenedSetting =
  | { readonly rule: string; readonly subrule?: string }
  | { readonly region: string; readonly landmark: string };

export type OpenSetting = (setting: OpenedSetting) => void;

/** The full text, or where there is none the short one. */
const textOf = ({ detail, note }: WorldSubrule): string =>
  [detail, note].find((text) => /\S/.test(text ?? '')) ?? '';

function RuleDetail({
  rule,
  subrule,
}: {
  readonly rule: WorldRule;
  readonly subrule?: WorldSubrule;
}) {
  return (
    <>
      <p className="drawer-lead">{subrule ? `${rule.title} › ${subrule.title}` : rule.title}</p>
      <MarkdownBlock text={textOf(subrule ?? rule)} />
      <SourceNote source={subrule?.source ?? rule.source} />
    </>
  );
}

const STATUS_LABELS: Readonly<Record<string, string | undefined>> = { idea: '构思', canon: '正典' };

function LandmarkDetail({
  landmark,
  region,
  holder,
}: {
  readonly landmark: Landmark;
  readonly region: WorldRegion;
  readonly holder: string | undefined;
}) {
  return (
    <>
      <p className="drawer-lead">{landmark.name}</p>
      <Facts
        rows={[
          ['类型', landmarkKindOf(landmark).label],
          ['所属分区', region.name],
          ['所属势力', holder],
          ['说明', landmark.note],
          ['状态', STATUS_LABELS[landmark.status ?? ''] ?? '—'],
        ]}
      />
    </>
  );
}

export const rulesWithKeys = <T extends WorldSubrule>(rules: readonly T[] | undefined) =>
  withKeys(rules, ({ title }) => title);
export const regionsWithKeys = (regions: readonly WorldRegion[] | undefined) =>
  withKeys(regions, ({ key, name }) => key || name);
export const landmarksWithKeys = ({ landmarks }: WorldRegion) =>
  withKeys(landmarks, ({ name }) => name);

const find = <T,>(entries: readonly Keyed<T>[], wanted: string): T | undefined =>
  entries.find(({ key }) => key === wanted)?.entry;

/** Nothing once the archive no longer has it. */
export function findSettingDetail(
  { rules, map }: Settings,
  opened: OpenedSetting,
): { readonly title: string; readonly body: ReactNode } | undefined {
  if ('rule' in opened) {
    const rule = find(rulesWithKeys(rules), opened.rule);
    if (!rule || opened.subrule === undefined) {
      return rule && { title: rule.title, body: <RuleDetail rule={rule} /> };
    }
    const subrule = find(rulesWithKeys(rule.subrules), opened.subrule);
    return subrule && { title: subrule.title, body: <RuleDetail rule={rule} subrule={subrule} /> };
  }
  const region = find(regionsWithKeys(map?.regions), opened.region);
  const landmark = region && find(landmarksWithKeys(region), opened.landmark);
  if (!landmark) return undefined;
  const holder = holderOf(map?.factions, region.faction)?.label;
  const body = <LandmarkDetail landmark={landmark} region={region} holder={holder} />;
  return { title: landmark.name, body };
}
