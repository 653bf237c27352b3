import { ChevronLeft, ChevronRight } from 'lucide-react';
import { useState } from 'react';
import type { AskUserOption, AskUserQuestion } from '../../../shared/records/runEvent';
import { Button, IconButton } from '../../kit/Button';
import { MessageContent } from '../message/MessageContent';
import style from './AskUserCard.module.css';

/** Options that explain themselves at length are looked at one by one. */
export function OptionCarousel({
  question: { type, options },
  isChosen,
  onChoose,
}: {
  readonly question: AskUserQuestion;
  readonly isChosen: (option: AskUserOption) => boolean;
  readonly onChoose: (option: AskUserOption) => void;
}) {
  const [index, setIndex] = useState(0);
  const option = options[index];
  if (!option) return null;
  const step = (by: number) => setIndex((index + by + options.length) % options.length);
  const isSelected = isChosen(option);
  const [choose, chosen] =
    type === 'multiple' ? ['选中这个方案', '取消选中'] : ['选择这个方案', '已选择'];
  return (
    <div className={style.carousel} data-chosen={isSelected}>
      <div className="row-flex">
        <IconButton isSmall icon={ChevronLeft} title="上一个方案" onClick={() => step(-1)} />
        <span className="faint num">
          方案 {index + 1} / {options.length}
        </span>
        <IconButton isSmall icon={ChevronRight} title="下一个方案" onClick={() => step(1)} />
      </div>
      <h4>
        {option.label}
        {option.recommended && '（推荐）'}
      </h4>
      {option.description && <p className="muted">{option.description}</p>}
      {option.detail && <MessageContent text={option.detail} className={style.detail} />}
      <Button isSmall tone={isSelected ? 'primary' : 'plain'} onClick={() => onChoose(option)}>
        {isSelected ? chosen : choose}
      </Button>
    </div>
  );
}
