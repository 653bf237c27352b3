import type { ProjectFacts } from '../../../shared/records/facts';
import { Section, SectionNone } from '../../kit/Section';
import { formatCount } from '../pieces/texts';
import { idleNoticeText, updateDays } from './overviewRules';
import { WritingHeatmap } from './WritingHeatmap';

/** How much has been written, and on which days. */
export function RhythmCard({
  title,
  facts,
}: {
  readonly title: string;
  readonly facts: ProjectFacts;
}) {
  const { days, files, words, heatmap, daysSinceLastWrite } = facts;
  const counters = [
    { label: '累计更新天数', value: updateDays(facts), unit: '天' },
    { label: '连续更新天数', value: days.streak, unit: '天' },
    { label: '累计文档数', value: files.total, unit: '份' },
    { label: '累计产出字数', value: words.all, unit: '字' },
  ];
  const notice = idleNoticeText(daysSinceLastWrite);
  return (
    <Section title={title}>
      <div className="counters">
        {counters.map(({ label, value, unit }) => (
          <p className="counter" key={label}>
            <b>
              {formatCount(value)}
              <span>{unit}</span>
            </b>
            {label}
          </p>
        ))}
      </div>
      <WritingHeatmap days={heatmap} />
      {notice && <SectionNone>{notice}</SectionNone>}
    </Section>
  );
}
