import {
  type DomainViewSection,
  findOverviewSectionSpec,
  resolveOverviewViewSections,
} from '../../../shared/pageViews';
import type { ProjectFacts } from '../../../shared/records/facts';
import { useProjectSiteStore } from '../../stores/projectSiteStore';
import { HeroCard } from './HeroCard';
import { OutputLogCard } from './OutputLogCard';
import { pairOverviewSections } from './overviewRules';
import { DRAMA_OVERVIEW_COPY, NOVEL_OVERVIEW_COPY, type OverviewCopy } from './overviewTexts';
import { RhythmCard } from './RhythmCard';
import { StagesCard } from './StagesCard';
import { TodosCard } from './TodosCard';

function Card({
  section: { id, fields, limit },
  facts,
  copy,
}: {
  readonly section: DomainViewSection;
  readonly facts: ProjectFacts;
  readonly copy: OverviewCopy;
}) {
  const title = findOverviewSectionSpec(id)?.label ?? '';
  switch (id) {
    case 'hero':
      return <HeroCard fields={fields} copy={copy} />;
    case 'stages':
      return <StagesCard title={title} facts={facts} onStageOpen={copy.onStageOpen} />;
    case 'todos':
      return <TodosCard title={title} limit={limit} />;
    case 'rhythm':
      return <RhythmCard title={title} facts={facts} />;
    case 'changes':
      return <OutputLogCard title={title} outputs={facts.recentOutputs ?? []} limit={limit} />;
    default:
      return null;
  }
}

/** The work at a glance, card by card in the order that its archive asks for. */
export function OverviewPage({ copy = NOVEL_OVERVIEW_COPY }: { readonly copy?: OverviewCopy }) {
  const facts = useProjectSiteStore((site) => site.facts);
  const view = useProjectSiteStore(({ domain }) => domain?.view);
  if (!facts) return null;
  return (
    <div className="site-page">
      {pairOverviewSections(resolveOverviewViewSections(view)).map((row) => {
        const cards = row.map((section) => (
          <Card key={section.id} section={section} facts={facts} copy={copy} />
        ));
        return cards.length === 2 ? (
          <div key={row[0]?.id} className="site-pair">
            {cards}
          </div>
        ) : (
          cards
        );
      })}
    </div>
  );
}

export const DramaOverviewPage = () => <OverviewPage copy={DRAMA_OVERVIEW_COPY} />;
