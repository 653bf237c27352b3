import { inTitleMarks } from '../../../lib/archive/bookTitle';
import { findHeroFieldSpec, type HeroFieldId } from '../../../shared/pageViews';
import { useProjectSiteStore } from '../../stores/projectSiteStore';

/** What the overview calls things, by the kind of work. */
export interface OverviewCopy {
  readonly fieldLabel: (field: HeroFieldId) => string;
  /** What tells the story: the first of these that is written. */
  readonly storyFields: readonly ('oneLine' | 'storyLine')[];
  readonly makeCoverLabel: string;
  readonly coverPrompt: (name: string) => string;
  /** Called before a stage opens its page. */
  readonly onStageOpen?: () => void;
}

export const NOVEL_OVERVIEW_COPY: OverviewCopy = {
  fieldLabel: (field) => findHeroFieldSpec(field)?.label ?? field,
  storyFields: ['storyLine', 'oneLine'],
  makeCoverLabel: '制作封面',
  coverPrompt: (name) => (name ? `为${inTitleMarks(name)}做一张封面` : '为这部小说做一张封面'),
};

const dramaLabels = { name: '剧名', storyLine: '一句话', genre: '题材' };

export const DRAMA_OVERVIEW_COPY: OverviewCopy = {
  fieldLabel: (field) => dramaLabels[field],
  storyFields: ['oneLine', 'storyLine'],
  makeCoverLabel: '制作海报',
  coverPrompt: () => '为这部短剧做一张海报',
  onStageOpen: () => useProjectSiteStore.getState().setDramaScriptView('script'),
};
