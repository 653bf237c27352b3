import { memo } from 'react';
import type { SkillRecord } from '../../shared/records/skill';
import { classes } from '../kit/classes';
import { SkillIcon } from './SkillMark';
import style from './skills.module.css';
import {
  SOURCE_LABELS,
  skillCategoryLabel,
  skillFooterTags,
  skillHeaderTone,
  skillIdentity,
  skillSummary,
} from './skillTexts';

/** One skill on the shelf. Hundreds may stand there: each is drawn anew only when it changes. */
export const SkillCard = memo(function SkillCard({
  skill,
  isFeatured = false,
  onOpen,
}: {
  readonly skill: SkillRecord;
  readonly isFeatured?: boolean;
  readonly onOpen: (identity: string) => void;
}) {
  return (
    <button
      type="button"
      className={classes('card', style.good, isFeatured && style.big)}
      onClick={() => onOpen(skillIdentity(skill))}
    >
      <span className={`apart ${style.cloth}`} data-tone={skillHeaderTone(skill)}>
        <SkillIcon skill={skill} size={isFeatured ? 24 : 20} />
        <small>
          {isFeatured && <b>精选</b>}
          {SOURCE_LABELS[skill.source]}
        </small>
      </span>
      <span className={style.body}>
        <small>{skillCategoryLabel(skill)}</small>
        <b className={`clamp-2 ${style.title}`}>{skill.name}</b>
        <span className={`clamp-2 ${style.telling}`}>{skillSummary(skill)}</span>
      </span>
      <span className={`row-flex fine ${style.foot}`}>
        <span className="cut">{skillFooterTags(skill).join(' · ')}</span>
        <span className="more">{isFeatured ? '打开' : '查看'}</span>
      </span>
    </button>
  );
});
