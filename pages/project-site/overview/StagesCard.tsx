import { Check } from 'lucide-react';
import type { CSSProperties } from 'react';
import type { OverviewStage, ProjectFacts } from '../../../shared/records/facts';
import { findScenePage, type SceneDefinition } from '../../../shared/scenes';
import { classes } from '../../kit/classes';
import { Icon } from '../../kit/Icon';
import { Section } from '../../kit/Section';
import { useProjectSiteStore } from '../../stores/projectSiteStore';
import { currentStageIndex, stagesNote } from './overviewRules';
import style from './StagesCard.module.css';

/** Where a stage leads; nothing where the work has no such page. */
const stageActionText = (stage: OverviewStage, definition: SceneDefinition): string | undefined => {
  const page = findScenePage(definition, stage.targetPage);
  return page && `去${page.label} ›`;
};

/** The steps from an idea to the text, and how far the work has come. */
export function StagesCard({
  title,
  facts: { stages, phase },
  onStageOpen,
}: {
  readonly title: string;
  readonly facts: ProjectFacts;
  readonly onStageOpen?: () => void;
}) {
  const definition = useProjectSiteStore(({ sceneDefinition }) => sceneDefinition);
  const current = currentStageIndex(stages, phase);
  return (
    <Section title={title} sub={stagesNote(stages, phase)}>
      <div className="stages" style={{ '--stages': stages.length } as CSSProperties}>
        {stages.map((stage, index) => {
          const { id, label, hint, started, statusText, targetPage } = stage;
          const isCurrent = index === current;
          const isDone = started && index < current;
          const action = stageActionText(stage, definition);
          return (
            <button
              key={id}
              type="button"
              className={classes('stage', isDone && 'is-done', style.stage)}
              aria-current={isCurrent ? 'step' : undefined}
              title={started ? `${hint}（${statusText}）` : hint}
              disabled={!action}
              onClick={() => {
                onStageOpen?.();
                useProjectSiteStore.getState().setActivePageId(targetPage);
              }}
            >
              <b>
                {label}
                {isDone && <Icon of={Check} size={12} className="faint" />}
              </b>
              <span>{statusText || (isCurrent ? '进行中' : '未开始')}</span>
              {action && <span className="go">{action}</span>}
            </button>
          );
        })}
      </div>
    </Section>
  );
}
