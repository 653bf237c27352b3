import { useState } from 'react';
import { resolveDomainViewSections } from '../../../shared/pageViews';
import { useProjectSiteStore } from '../../stores/projectSiteStore';
import { SiteDrawer } from '../pieces/SiteDrawer';
import { OutlineCard } from './OutlineCard';
import { PlotDetailView } from './PlotDetails';
import { PlotLinesCard } from './PlotLinesCard';
import { type Plot, type PlotDrawerTarget, plotDetail, plotSectionTitle } from './plotRules';

const cards = { outline: OutlineCard, lines: PlotLinesCard };
const noPlot: Plot = {};

/** The outline of the work, and the lines that run through it. */
export function PlotPage() {
  const plot = useProjectSiteStore(({ domain }) => domain?.archive.plot) ?? noPlot;
  const view = useProjectSiteStore(({ domain }) => domain?.view);
  const [target, setTarget] = useState<PlotDrawerTarget>();
  const detail = plotDetail(plot, target);
  return (
    <div className="site-page">
      {resolveDomainViewSections(view, 'plot').map(({ id }) => {
        const Card = cards[id as keyof typeof cards];
        return <Card key={id} title={plotSectionTitle(id)} plot={plot} onOpenDrawer={setTarget} />;
      })}
      {detail && (
        <SiteDrawer title={detail.title} onClose={() => setTarget(undefined)}>
          <PlotDetailView detail={detail} />
        </SiteDrawer>
      )}
    </div>
  );
}
