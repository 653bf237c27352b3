import { capListItems, clampText, listLimitOf } from '../../../shared/pageViews';
import { OverflowNote, Section, SectionNone } from '../../kit/Section';
import { splitOutputEntry } from '../pieces/texts';

/** What was written last, the newest first. */
export function OutputLogCard({
  title,
  outputs,
  limit,
}: {
  readonly title: string;
  readonly outputs: readonly string[];
  readonly limit?: number;
}) {
  const { items, hidden } = capListItems(outputs.toReversed(), 'changes', limit);
  return (
    <Section title={title}>
      {items.length === 0 && <SectionNone>还没有产出记录</SectionNone>}
      <ul className="log">
        {items.map((entry, index) => {
          const { text, at } = splitOutputEntry(entry);
          return (
            // biome-ignore lint/suspicious/noArrayIndexKey: the same may be written twice.
            <li key={`${index}${entry}`}>
              <span className="cut grow" title={text}>
                {clampText(text, listLimitOf('changes').maxChars)}
              </span>
              {at && <time>{at}</time>}
            </li>
          );
        })}
      </ul>
      <OverflowNote hidden={hidden} />
    </Section>
  );
}
