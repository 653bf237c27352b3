import { useState } from 'react';
import { findDomainSectionSpec, resolveDomainViewSections } from '../../../shared/pageViews';
import { useProjectSiteStore } from '../../stores/projectSiteStore';
import { SiteDrawer } from '../pieces/SiteDrawer';
import { AddSettingCard } from './AddSettingCard';
import { CanonRulesCard } from './CanonRulesCard';
import { findSettingDetail, type OpenedSetting } from './settingDetails';
import { WorldHistoryCard } from './WorldHistoryCard';
import { WorldMapCard } from './WorldMapCard';

const titleOf = (section: string) => findDomainSectionSpec('settings', section)?.label ?? '';

function SettingsSections({
  sections,
  rulesTitle = titleOf('rules'),
}: {
  readonly sections: readonly string[];
  readonly rulesTitle?: string;
}) {
  const settings = useProjectSiteStore(({ domain }) => domain?.archive.settings);
  const [opened, setOpened] = useState<OpenedSetting>();
  const detail = opened && settings && findSettingDetail(settings, opened);
  // What left the archive does not slip in again should it come back.
  if (opened && !detail) setOpened(undefined);

  const cards: Readonly<Record<string, React.ReactNode>> = {
    rules: (
      <CanonRulesCard key="rules" rules={settings?.rules} title={rulesTitle} onOpen={setOpened} />
    ),
    map: <WorldMapCard key="map" map={settings?.map} title={titleOf('map')} onOpen={setOpened} />,
    history: (
      <WorldHistoryCard key="history" history={settings?.history} title={titleOf('history')} />
    ),
    addSetting: <AddSettingCard key="addSetting" title={titleOf('addSetting')} />,
  };
  return (
    <div className="site-page">
      {sections.map((id) => cards[id])}
      {detail && (
        <SiteDrawer title={detail.title} onClose={() => setOpened(undefined)}>
          {detail.body}
        </SiteDrawer>
      )}
    </div>
  );
}

/** The world of a novel: its rules, its lands and its past. */
export function WorldPage() {
  const view = useProjectSiteStore(({ domain }) => domain?.view);
  return (
    <SettingsSections sections={resolveDomainViewSections(view, 'settings').map(({ id }) => id)} />
  );
}

/** A short drama has rules and neither map nor history, whatever its archive orders. */
export function DramaSettingsPage() {
  return <SettingsSections sections={['rules', 'addSetting']} rulesTitle="设定" />;
}
