import { clamp } from '../../../shared/numbers';
import { Button } from '../../kit/Button';
import { classes } from '../../kit/classes';
import { isBookAnalysing } from '../model/bookState';
import { chapterRangeText } from '../model/numbers';
import type { DeconstructionDraft, ReferenceBook } from '../model/records';
import { CHOICE, draftForGap, MIN_RANGE_CHAPTERS } from '../model/setup';
import { changeDraft, useDraft, usePlan, useWorkbench } from '../state/workbench';
import { ChoiceChip } from './ChoiceChip';
import { NoticeBox } from './Issues';
import style from './setup.module.css';

function NumberField({
  label,
  value,
  least,
  most,
  disabled,
  onChange,
}: {
  readonly label: string;
  readonly value: number;
  readonly least: number;
  readonly most: number;
  readonly disabled: boolean;
  readonly onChange: (value: number) => void;
}) {
  return (
    <input
      className="input num"
      type="number"
      inputMode="numeric"
      aria-label={label}
      min={least}
      max={most}
      disabled={disabled}
      value={value || ''}
      onChange={(event) => onChange(Number(event.target.value))}
    />
  );
}

/** The chapters that nobody has taken apart yet, and the way to take just those. */
function UncoveredGap({ isLocked }: { readonly isLocked: boolean }) {
  const ledger = useWorkbench((state) => state.ledger);
  const plan = usePlan();
  const { scope } = plan;
  if (!ledger) return null;
  const [gap] = ledger.deconstruction.uncoveredRanges;
  const { totalChapters } = ledger.source;
  if (!gap) {
    if (totalChapters === 0) return null;
    return (
      <p className={classes(style.gap, 'faint')}>
        全书 {totalChapters} 章都已经拆过，本次属于重拆。
      </p>
    );
  }
  const isInside = scope.chapterCount > 0 && scope.start <= gap.from && gap.to <= scope.end;
  return (
    <p className={classes(style.gap, 'is-warning')}>
      <span>
        <i className="dot" />
        这本书还有{chapterRangeText(gap.from, gap.to)}没有拆解。
      </span>
      {isInside ? (
        <Button isSmall disabled={isLocked} onClick={() => changeDraft(draftForGap(gap, plan))}>
          只拆这一段
        </Button>
      ) : (
        <span className="faint">当前章节范围没罩住这一段，把范围放开就能对准。</span>
      )}
    </p>
  );
}

const TOO_FEW = '至少要 20 章才拆得出完整结果，范围再小只能得到空架子。请把范围放开到 20 章以上。';

/** Which chapters of the book are taken apart. Nothing holds until the author has said so. */
export function RangeChoice({ book }: { readonly book: ReferenceBook }) {
  const draft = useDraft('rangeConfirmed', ...CHOICE);
  const { total, first, last, scope } = usePlan();
  const isAnalysing = isBookAnalysing(book);
  const isLocked = book.assets.length === 0 || isAnalysing;
  const { rangeConfirmed, firstCount, startChapter, endChapter } = draft;
  const isChosen = (range: DeconstructionDraft['range']) => rangeConfirmed && draft.range === range;
  const chip = (range: DeconstructionDraft['range'], label: string, change = {}) => (
    <ChoiceChip
      isActive={isChosen(range)}
      disabled={isLocked}
      onClick={() => changeDraft({ range, rangeConfirmed: true, ...change })}
    >
      {label}
    </ChoiceChip>
  );
  const bounds = { least: first || 1, most: last || 1, disabled: isLocked };
  return (
    <div>
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset draws a frame of its own. */}
      <div className={style.choices} role="group" aria-label="章节范围">
        {chip('first', '前 N 章', {
          firstCount: Math.min(Math.max(firstCount, MIN_RANGE_CHAPTERS), total),
        })}
        {chip('all', total > 0 ? `全部 ${total} 章` : '全部')}
        {chip('custom', '自定义', {
          startChapter: clamp(startChapter, first, last),
          endChapter: clamp(endChapter, first, last),
        })}
        {isAnalysing && <span className="tag tag-warning">分析中，暂不可编辑</span>}
        {book.assets.length === 0 && <span className="tag">还没有 TXT</span>}
      </div>
      {isChosen('first') && total > 0 && (
        <p className={style.range}>
          拆解前{' '}
          <NumberField
            label="前 N 章"
            value={firstCount}
            least={1}
            most={total}
            disabled={isLocked}
            onChange={(value) => changeDraft({ firstCount: value })}
          />{' '}
          章 · 最多 {total} 章
        </p>
      )}
      {isChosen('custom') && total > 0 && (
        <p className={style.range}>
          第{' '}
          <NumberField
            label="起始章节"
            value={startChapter}
            {...bounds}
            onChange={(value) => changeDraft({ startChapter: value })}
          />{' '}
          章 至 第{' '}
          <NumberField
            label="结束章节"
            value={endChapter}
            {...bounds}
            onChange={(value) => changeDraft({ endChapter: value })}
          />{' '}
          章
        </p>
      )}
      {rangeConfirmed && total > 0 && scope.chapterCount < MIN_RANGE_CHAPTERS && (
        <NoticeBox tone="warning" detailLabel="怎么办" detail={TOO_FEW}>
          本次范围 {scope.chapterCount} 章，少于 {MIN_RANGE_CHAPTERS} 章，暂时不能开始。
        </NoticeBox>
      )}
      <UncoveredGap isLocked={isLocked} />
    </div>
  );
}
