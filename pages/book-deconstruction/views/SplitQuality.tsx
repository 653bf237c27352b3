import { CircleAlert } from 'lucide-react';
import { useState } from 'react';
import { classes } from '../../kit/classes';
import { Icon } from '../../kit/Icon';
import { Checkbox } from '../../kit/Toggle';
import { SPLIT_CONFIDENCE_GATE } from '../model/bookState';
import { percentText } from '../model/issueTexts';
import type { ReferenceBook } from '../model/records';
import { changeDraft, openDialog, useWorkbench } from '../state/workbench';
import style from './setup.module.css';

const FORCE = '我已知晓上述问题，仍然强行拆解';

function splitQualityText({ confidence, agentArbitrationRequired }: ReferenceBook): string {
  const isLow = (confidence ?? 1) < SPLIT_CONFIDENCE_GATE;
  return [
    `分章可信度 ${confidence === undefined ? '未知' : percentText(confidence)}`,
    ...(isLow ? [`低于入口要求的 ${percentText(SPLIT_CONFIDENCE_GATE)}`] : []),
    ...(agentArbitrationRequired ? ['已标记为需要人工确认'] : []),
  ]
    .join('，')
    .concat(
      '。按现在的分章拆下去，成品里的「第 X 章」不一定和原文对得上，引用前建议自己核对一遍。',
    );
}

/** Warns of a book whose chapters may begin elsewhere, and lets the author go on all the same. */
export function SplitQuality({ book }: { readonly book: ReferenceBook }) {
  const isForced = useWorkbench(({ draft }) => draft.qualityOverride);
  const [isOpen, setIsOpen] = useState(false);
  return (
    <section
      className={classes('notice', `notice-${isForced ? 'warning' : 'danger'}`)}
      aria-label="分章质量提示"
    >
      <Icon of={CircleAlert} />
      <div className={classes('grow', style.doubt)}>
        <header>
          <b className="grow">
            {isForced ? '已确认强制拆解：分章可能不准' : '分章可能不准，默认不启动'}
          </b>
          <button type="button" onClick={() => openDialog({ kind: 'chapters', book })}>
            核对章节清单
          </button>
          {!isForced && (
            <button type="button" aria-expanded={isOpen} onClick={() => setIsOpen(!isOpen)}>
              {isOpen ? '收起' : '看看有什么影响'}
            </button>
          )}
        </header>
        {(isOpen || isForced) && (
          <>
            <p>{splitQualityText(book)}</p>
            <ul>
              {book.qualityReasons?.map((reason) => (
                <li key={reason}>{reason}</li>
              ))}
            </ul>
          </>
        )}
        {/* biome-ignore lint/a11y/noLabelWithoutControl: the box is a button inside. */}
        <label className="row-flex">
          <Checkbox
            isOn={isForced}
            label={FORCE}
            onChange={(qualityOverride) => changeDraft({ qualityOverride })}
          />
          {FORCE}
        </label>
      </div>
    </section>
  );
}
