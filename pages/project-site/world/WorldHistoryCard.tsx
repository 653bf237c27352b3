import type { WorldHistory } from '../../../shared/records/archive';
import { classes } from '../../kit/classes';
import { Section, SectionNone } from '../../kit/Section';
import { withKeys } from '../pieces/withKeys';
import style from './WorldHistoryCard.module.css';

/** What happened before the first chapter. */
export function WorldHistoryCard({
  history,
  title,
}: {
  readonly history: WorldHistory | undefined;
  readonly title: string;
}) {
  const timeline = history?.state === 'has' ? (history.timeline ?? []) : [];
  const events = timeline.filter(({ text }) => text);
  return (
    <Section title={title}>
      {events.length > 0 ? (
        <ol className={classes('strand', style.annals)}>
          {withKeys(events, ({ at }) => at).map(({ key, entry }) => (
            <li key={key}>
              <time>{entry.at}</time>
              <p>{entry.text}</p>
            </li>
          ))}
        </ol>
      ) : (
        <SectionNone>
          本书暂无世界历史设定。
          <br />
          在对话栏说「补充世界历史」，AI 会先给分段构思，你确认后生成时间线。
        </SectionNone>
      )}
    </Section>
  );
}
