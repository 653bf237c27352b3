import { type ComponentType, memo } from 'react';
import { findScenePage, firstScenePage } from '../../shared/scenes';
import { Net } from '../kit/Net';
import { useConversationStore } from '../stores/conversationStore';
import { useProjectSiteStore } from '../stores/projectSiteStore';
import { CharactersPage } from './characters/CharactersPage';
import { EpisodesPage } from './drama/EpisodesPage';
import { ScriptDesk } from './drama/ScriptDesk';
import { ManuscriptPage } from './manuscript/ManuscriptPage';
import { DramaOverviewPage, OverviewPage } from './overview/OverviewPage';
import { PlotPage } from './plot/PlotPage';
import { DramaSettingsPage, WorldPage } from './world/WorldPage';

type Pages = Readonly<Record<string, ComponentType | undefined>>;

const novelPages: Pages = {
  overview: OverviewPage,
  settings: WorldPage,
  characters: CharactersPage,
  plot: PlotPage,
  manuscript: ManuscriptPage,
};

const dramaPages: Pages = {
  overview: DramaOverviewPage,
  settings: DramaSettingsPage,
  characters: CharactersPage,
  episodes: EpisodesPage,
  script: ScriptDesk,
};

/** The page that the author has chosen, as this kind of work has it. */
export const SitePage = memo(function SitePage() {
  const definition = useProjectSiteStore(({ sceneDefinition }) => sceneDefinition);
  const activePageId = useProjectSiteStore((site) => site.activePageId);
  const scene = useConversationStore(({ selectedProject }) => selectedProject?.scene);
  const isDrama = scene === 'short-drama' || definition.id === 'short-drama';
  const shown = findScenePage(definition, activePageId) ?? firstScenePage(definition);
  const Page = (isDrama ? dramaPages : novelPages)[shown?.id ?? ''];
  return (
    Page && (
      <Net subject={Page}>
        <Page />
      </Net>
    )
  );
});
