import { Pin } from 'lucide-react';
import type { ExpertRecord } from '../../../shared/records/expert';
import { Button, IconButton } from '../../kit/Button';
import { classes } from '../../kit/classes';
import { useConversationStore } from '../../stores/conversationStore';
import { ExpertIcon } from '../SkillMark';
import style from '../skills.module.css';
import { tileTone } from '../skillTexts';
import { expertSkillLabels, NO_DESCRIPTION } from './expertTexts';
import { useExpertPin } from './PinSwitch';
import { startExpertConversation } from './startExpertConversation';

/** One of the maker's experts on the shelf. */
export function ExpertCard({
  expert,
  isFeatured = false,
  onOpen,
}: {
  readonly expert: ExpertRecord;
  readonly isFeatured?: boolean;
  readonly onOpen: (id: string) => void;
}) {
  const skills = useConversationStore((store) => store.skills);
  const { isPinned, toggle } = useExpertPin(expert);
  const labels = expertSkillLabels(expert, skills);
  const open = () => onOpen(expert.id);
  return (
    <article className={classes('card', style.good, isFeatured && style.big)}>
      <span className={`apart ${style.cloth}`} data-tone={tileTone(expert.id)}>
        <ExpertIcon expert={expert} size={isFeatured ? 24 : 20} />
        <small>
          {isFeatured && <b>精选</b>}
          官方
        </small>
      </span>
      <div className={style.body}>
        <span className={`apart ${style.name}`}>
          <button type="button" onClick={open}>
            {expert.name}
          </button>
          <IconButton
            icon={Pin}
            isSmall
            title={isPinned ? '取消常驻对话栏' : '常驻到对话栏'}
            aria-pressed={isPinned}
            onClick={toggle}
          />
        </span>
        <span className={`clamp-2 ${style.telling}`}>{expert.description || NO_DESCRIPTION}</span>
        <span className={`wrap-tags ${style.tags}`}>
          {(labels.length > 0 ? labels : ['专属工作流']).map((label) => (
            <span key={label} className="tag">
              {label}
            </span>
          ))}
        </span>
      </div>
      <span className={`row-flex fine ${style.foot}`}>
        <button type="button" onClick={open}>
          详情
        </button>
        <Button isSmall onClick={() => startExpertConversation(expert)}>
          开始对话
        </Button>
      </span>
    </article>
  );
}
