import { ChevronRight } from 'lucide-react';
import { useState } from 'react';
import type { WorldRule } from '../../../shared/records/archive';
import { withMember } from '../../../shared/withMember';
import { Icon } from '../../kit/Icon';
import { Section, SectionNone } from '../../kit/Section';
import { plainTitle } from '../../reading/document/documentText';
import style from './CanonRulesCard.module.css';
import { type OpenSetting, rulesWithKeys } from './settingDetails';

function invitation({ subrules, detail }: WorldRule): string {
  if (subrules?.length) return `${subrules.length} 条子规则 · 点开看完整设定 ›`;
  return detail ? '点开看完整设定 ›' : '';
}

function CanonRuleItem({
  rule,
  id,
  expanded,
  onToggle,
  onOpen,
}: {
  readonly rule: WorldRule;
  readonly id: string;
  readonly expanded: boolean;
  readonly onToggle: () => void;
  readonly onOpen: OpenSetting;
}) {
  const { title, note, detail, subrules } = rule;
  const hasSubrules = Boolean(subrules?.length);
  const more = invitation(rule);
  return (
    <li className={style.rule}>
      <button
        type="button"
        className={style.head}
        aria-expanded={hasSubrules ? expanded : undefined}
        disabled={!hasSubrules && !detail}
        onClick={hasSubrules ? onToggle : () => onOpen({ rule: id })}
      >
        <span className={`line ${style.what}`}>
          <b className="named">{title}</b>
          <span className="faint">主规则</span>
          {hasSubrules && <Icon of={ChevronRight} size={14} />}
        </span>
        <span className={style.note}>
          {note && plainTitle(note)}
          {more && <span className="more">{more}</span>}
        </span>
      </button>
      {hasSubrules && expanded && (
        <ul className={style.subrules}>
          {rulesWithKeys(subrules).map(({ key, entry }) => (
            <li key={key}>
              <button type="button" onClick={() => onOpen({ rule: id, subrule: key })}>
                <b>{entry.title}</b>
                {entry.note && <span>{plainTitle(entry.note)}</span>}
                <span className="more">点开完整 ›</span>
              </button>
            </li>
          ))}
        </ul>
      )}
    </li>
  );
}

/** The rules of the world that hold by now, each with those below it. */
export function CanonRulesCard({
  rules,
  title,
  onOpen,
}: {
  readonly rules: readonly WorldRule[] | undefined;
  readonly title: string;
  readonly onOpen: OpenSetting;
}) {
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(new Set());
  return (
    <Section title={title}>
      {rules?.length ? (
        <ul className={style.rules}>
          {rulesWithKeys(rules).map(({ key, entry }) => (
            <CanonRuleItem
              key={key}
              rule={entry}
              id={key}
              expanded={expanded.has(key)}
              onToggle={() => setExpanded(withMember(expanded, key, !expanded.has(key)))}
              onOpen={onOpen}
            />
          ))}
        </ul>
      ) : (
        <SectionNone>还没有正典设定</SectionNone>
      )}
    </Section>
  );
}
