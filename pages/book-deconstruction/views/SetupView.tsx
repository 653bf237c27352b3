/*
 * Collects the author's choices for the next deconstruction of a book: name, focus, chapter range
 * and speed, with notices about the state of its texts above them. The choices live in the store's
 * draft; controls here write through changeDraft, and RunEstimate at the foot reads the same
 * draft, so the preview follows each change without props between them. When the draft builds on
 * an earlier record, Continuation tells what can be reused and TaskName takes the focus.
 */
import { useEffect, useId, useRef } from 'react';
import { FOCUS_DIMENSION_LABELS } from '../../../shared/records/deconstruction';
import { Button } from '../../kit/Button';
import { classes } from '../../kit/classes';
import { LANDING } from '../../shell/keptFocus';
import { versionLabel } from '../model/artifacts';
import { isBookAnalysing, isSplitDoubtful } from '../model/bookState';
import { buildBookIssues } from '../model/issueTexts';
import type { ReferenceBook, RunKind } from '../model/records';
import { estimateReuse } from '../model/savedBatches';
import { defaultTaskName } from '../model/setup';
import { openSample } from '../state/resultActions';
import { changeDraft, openDialog, useDraft, usePlan, useWorkbench } from '../state/workbench';
import { ChoiceChip } from './ChoiceChip';
import { IssueBanner, NoticeBox } from './Issues';
import { RangeChoice } from './RangeChoice';
import { RunEstimate } from './RunEstimate';
import { SplitQuality } from './SplitQuality';
import style from './setup.module.css';

const WHY_LOCKED =
  '分析完成后章节范围会自动恢复可编辑；这期间用的是什么分章结果还没定下来，所以先不让你选。';

/**
 * Read only when the estimate saves at least one batch. The type demands an entry for each run
 * kind, so the initial kind has an empty one.
 */
const REUSED: Readonly<Record<RunKind, string>> = {
  initial: '',
  refocus: '换重点续拆：复用父版本证据层，只重写成品层。',
  expand: '续拆只对新扩章节做提取，已覆盖章节直接复用父版本证据与结论。',
};
/**
 * Takes the place of the REUSED text when a base record is set but the estimate comes to no saved
 * batches.
 */
const NOT_REUSED = '处理档位或批次范围和以前不同，或原文重新分过章：这次会从头读起。';

/** What the draft takes over from an earlier deconstruction. */
function Continuation({ book }: { readonly book: ReferenceBook }) {
  const draft = useDraft('baseRecordId', 'runKind');
  const records = useWorkbench((state) => state.records);
  const ledger = useWorkbench((state) => state.ledger);
  const plan = usePlan();
  // The base is sought in all records, whereas the version label below is worked out among this
  // book's own.
  const base = records.find(({ id }) => id === draft.baseRecordId);
  // No base, no notice. The hooks all stand above this return, as React needs the same hooks in
  // the same order at every render.
  if (!base) return null;
  const own = records.filter(({ bookId }) => bookId === book.id);
  const { reusable, added, savedBatches } = estimateReuse(plan, ledger);
  // The label's first character is cut off because the sentence puts the word 版本 before it.
  const version = versionLabel(base, own, ledger).slice(1);
  return (
    <div className="notice notice-info">
      <div>
        <b>续拆来源</b>
        <p>
          基于版本 {version}（已覆盖 {base.volumeLabels.join('、')} 第 {base.scope.start} 至{' '}
          {base.scope.end} 章）：可复用 {reusable} 章，本次新增 {added} 章，预计节省 {savedBatches}{' '}
          批。
        </p>
        <p>{savedBatches > 0 ? REUSED[draft.runKind] : NOT_REUSED}</p>
      </div>
    </div>
  );
}

/**
 * An empty name is left empty in the draft, with the default name only as a placeholder; nothing
 * is written until the author types.
 */
function TaskName({ book }: { readonly book: ReferenceBook }) {
  const { taskName, baseRecordId } = useDraft('taskName', 'baseRecordId');
  const nameId = useId();
  const field = useRef<HTMLInputElement>(null);
  // Starts with the base of the first render, so merely opening the view with a base already set
  // does not pull the focus into the field.
  const lastBaseId = useRef(baseRecordId);
  // A result is taken further in another column than that in which it is shown.
  useEffect(() => {
    // Only a change to another base moves the focus. Going from none to a does; a staying a does
    // not, nor does a being cleared.
    if (baseRecordId && baseRecordId !== lastBaseId.current) field.current?.focus();
    // The cleared value is recorded too. Without that, choosing a, dropping it and choosing a
    // again would look like no change, and the field would not be focused the second time.
    lastBaseId.current = baseRecordId;
  }, [baseRecordId]);
  // LANDING sits on this field only when the book has volumes. Without them SetupView puts it on
  // the upload button instead, so the two do not both claim it.
  return (
    <div className={`stack ${style.line}`}>
      <label htmlFor={nameId}>拆解名</label>
      <input
        ref={field}
        id={nameId}
        className="input"
        {...(book.assets.length > 0 && LANDING)}
        maxLength={80}
        placeholder={defaultTaskName(book)}
        value={taskName}
        onChange={(event) => changeDraft({ taskName: event.target.value })}
      />
    </div>
  );
}

/** What the author wants of the next deconstruction. */
export function SetupView({ book }: { readonly book: ReferenceBook }) {
  const { focus, speed, qualityOverride } = useDraft('focus', 'speed', 'qualityOverride');
  const sourceWarnings = useWorkbench(({ ledger }) => ledger?.source.warnings);
  // The draft's quality override goes in as isForced and the ledger's warnings may be undefined.
  // The 'quality-gate' entry is filtered out before the banner; a doubtful split is shown by
  // SplitQuality.
  const issues = buildBookIssues(book, { isForced: qualityOverride, sourceWarnings });
  const hasVolumes = book.assets.length > 0;
  // A focus chip toggles its label by building a new array: a chosen label is filtered out,
  // another is appended. The list thus keeps the order of choosing, not that of the chips, and
  // RunEstimate prints it in that order. Speed is a single choice, so its chips simply overwrite
  // the value. The notice for a book under analysis explains the lock but does not impose it; the
  // range control gets the book itself.
  return (
    <>
      <section className="section stack">
        <div className="section-head">
          <h2>本次预览</h2>
          {!hasVolumes && <span className="faint">先上传 TXT</span>}
          <button type="button" className="more end" onClick={openSample}>
            看一份完成示例
          </button>
        </div>
        {isBookAnalysing(book) && (
          <NoticeBox detail={WHY_LOCKED}>
            资产仍在分析中：<b>与章节相关的设置暂时不可编辑</b>
            。拆解名、拆书重点与处理档位现在仍可编辑。
          </NoticeBox>
        )}
        <IssueBanner issues={issues.filter(({ id }) => id !== 'quality-gate')} />
        {isSplitDoubtful(book) && <SplitQuality book={book} />}
        <Continuation book={book} />
        {!hasVolumes && (
          <div className="notice notice-info">
            <p className="grow">
              这本书还没有 TXT 资产：拆解名、拆书重点与处理档位可以先填，上传 TXT
              后章节范围会自动恢复。
            </p>
            <Button isSmall {...LANDING} onClick={() => openDialog({ kind: 'add-txt', book })}>
              上传新的 TXT
            </Button>
          </div>
        )}
        <TaskName book={book} />
        <div className={`stack ${style.line}`}>
          <span>拆书重点</span>
          {/* biome-ignore lint/a11y/useSemanticElements: a fieldset draws a frame of its own. */}
          <div className={style.choices} role="group" aria-label="拆书重点">
            {FOCUS_DIMENSION_LABELS.map((label) => (
              <ChoiceChip
                key={label}
                isActive={focus.includes(label)}
                onClick={() =>
                  changeDraft({
                    focus: focus.includes(label)
                      ? focus.filter((chosen) => chosen !== label)
                      : [...focus, label],
                  })
                }
              >
                {label}
              </ChoiceChip>
            ))}
            <span className="faint">至少选一项，可多选</span>
          </div>
        </div>
        <div className={`stack ${style.line}`}>
          <span>章节范围</span>
          <RangeChoice book={book} />
        </div>
        <div className={`stack ${style.line}`}>
          <span>处理档位</span>
          {/* biome-ignore lint/a11y/useSemanticElements: a fieldset draws a frame of its own. */}
          <div className={classes(style.choices, style.isEven)} role="group" aria-label="处理档位">
            <ChoiceChip
              isActive={speed === 'standard'}
              onClick={() => changeDraft({ speed: 'standard' })}
            >
              快速
            </ChoiceChip>
            <ChoiceChip
              isActive={speed === 'detailed'}
              onClick={() => changeDraft({ speed: 'detailed' })}
            >
              精读
            </ChoiceChip>
          </div>
        </div>
      </section>
      <RunEstimate book={book} />
    </>
  );
}
