import { inTitleMarks } from '../../../lib/archive/bookTitle';
import { clampText, type HeroFieldId, OVERVIEW_VIEW_FIELD_IDS } from '../../../shared/pageViews';
import { Button } from '../../kit/Button';
import { useProjectImage } from '../../reading/ProjectImage';
import { useConversationStore } from '../../stores/conversationStore';
import { useProjectSiteStore } from '../../stores/projectSiteStore';
import { sendPromptToComposer } from '../../stores/sendPromptToComposer';
import style from './HeroCard.module.css';
import { heroFieldValue } from './overviewRules';
import type { OverviewCopy } from './overviewTexts';

const COVER_NAME_MAX_CHARS = 12;

function Cover({ name }: { readonly name: string }) {
  const projectId = useProjectSiteStore((site) => site.projectId) ?? '';
  const path = useProjectSiteStore(({ domain }) => domain?.cover);
  const updatedAt = useProjectSiteStore(({ domain }) => domain?.updatedAt);
  const { url } = useProjectImage(projectId, path, updatedAt);
  if (url) {
    return (
      <span className="cover" title={name}>
        <img src={url} alt={name ? `${name} 封面` : '作品封面'} />
      </span>
    );
  }
  return (
    <span className={`cover ${style.bound}`} title={name}>
      <span>{clampText(name, COVER_NAME_MAX_CHARS) || '封面未生成'}</span>
    </span>
  );
}

function Value({ field, value }: { readonly field: HeroFieldId; readonly value: string }) {
  if (field === 'name') return <dd className="work">{inTitleMarks(value)}</dd>;
  if (field === 'storyLine') return <dd className="story">{value}</dd>;
  return (
    <dd>
      <span className="tag">{value}</span>
    </dd>
  );
}

/** What the work is: its cover, its name, its story. */
export function HeroCard({
  fields = OVERVIEW_VIEW_FIELD_IDS,
  copy,
}: {
  readonly fields?: readonly HeroFieldId[];
  readonly copy: OverviewCopy;
}) {
  const profile = useProjectSiteStore(({ domain }) => domain?.archive.profile);
  const projectName = useConversationStore(({ selectedProject }) => selectedProject?.name);
  const shownOf = (field: HeroFieldId) => heroFieldValue(field, profile, copy);
  const name = shownOf('name') || heroFieldValue('name', { name: projectName }, copy);
  const rows = fields
    .map((field) => ({ field, value: field === 'name' ? name : shownOf(field) }))
    .filter(({ value }) => value);
  return (
    <section className="section hero">
      <div>
        <Cover name={name} />
        <Button
          tone="quiet"
          isSmall
          isWide
          className={style.make}
          onClick={() => sendPromptToComposer(copy.coverPrompt(name))}
        >
          {copy.makeCoverLabel}
        </Button>
      </div>
      <dl className="hero-rows">
        {rows.map(({ field, value }) => (
          <div key={field}>
            <dt className={field === 'genre' ? 'sr' : undefined}>{copy.fieldLabel(field)}</dt>
            <Value field={field} value={value} />
          </div>
        ))}
      </dl>
    </section>
  );
}
