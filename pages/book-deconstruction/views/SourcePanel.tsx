/*
 * Shows the source texts of a book as a foldable section: volumes in order, skipped duplicates, a
 * source check and the coverage record. The book supplies the volumes, while the ledger supplies
 * the matching rows and the duplicates, and the two are joined by asset id. Whether the list is
 * open follows from the book's state until the author folds or unfolds it. The head, the source
 * check and the coverage record stay visible when the list is folded.
 */
import { ChevronDown, ChevronRight, Plus } from 'lucide-react';
import { useState } from 'react';
import { grouped, sumOf } from '../../../shared/numbers';
import { Button } from '../../kit/Button';
import { classes } from '../../kit/classes';
import { Icon } from '../../kit/Icon';
import { failedVolumes, isBookAnalysing } from '../model/bookState';
import { latestBookImportJob } from '../model/books';
import { areAssetsDirty, buildLedgerFileRows, isDuplicate } from '../model/coverageTexts';
import { buildBookIssues } from '../model/issueTexts';
import type { ReferenceBook } from '../model/records';
import { reorderVolumes, retryImport } from '../state/volumeActions';
import { openDialog, useWorkbench } from '../state/workbench';
import { CoverageRecord } from './CoverageRecord';
import { IssueButton } from './Issues';
import { SourceCheck } from './SourceCheck';
import style from './source.module.css';
import { useOrdering } from './useOrdering';
import { VolumeRow } from './VolumeRow';

const DIRTY = '分卷或顺序与已落盘的章节索引不一致：下次上传 TXT 时会按当前列表重新分章写回。';

/**
 * Totals of 0 are left out, so files not yet counted do not claim to be empty: two files with 120
 * chapters and no word count give "2 个 TXT · 共 120 章".
 */
function summaryOf({ assets }: ReferenceBook): string {
  if (assets.length === 0) return '还没有 TXT 资产';
  const chapters = sumOf(assets, ({ chapterCount }) => chapterCount);
  const words = sumOf(assets, ({ wordCount }) => wordCount);
  return [
    `${assets.length} 个 TXT`,
    ...(chapters > 0 ? [`共 ${grouped(chapters)} 章`] : []),
    ...(words > 0 ? [`约 ${grouped(words)} 字`] : []),
  ].join(' · ');
}

/** The text files of a book, in the order in which their chapters are counted. */
export function SourcePanel({ book }: { readonly book: ReferenceBook }) {
  const ledger = useWorkbench((state) => state.ledger);
  const jobs = useWorkbench((state) => state.importJobs);
  const isForced = useWorkbench(({ draft }) => draft.qualityOverride);
  // Undefined means the author has not chosen yet, which is a different thing from false.
  const [wish, setWish] = useState<boolean>();
  const orderingOf = useOrdering(
    book.assets.map(({ assetId }) => assetId),
    reorderVolumes,
  );
  const isAnalysing = isBookAnalysing(book);
  // Opens by itself when there are no texts, when analysis is going on or when a volume has
  // failed. With ?? a wish of false counts as well: a section opened by a failure and then closed
  // stays closed, where || would open it again.
  const isOpen =
    wish ?? (book.assets.length === 0 || isAnalysing || failedVolumes(book).length > 0);
  const rows = buildLedgerFileRows(ledger);
  const duplicates = rows.filter(isDuplicate);
  // Compared only when a ledger is there and analysis has ended, since during analysis the two may
  // differ without meaning anything. The result feeds both the issues and the warning line.
  const isDirty = ledger !== null && !isAnalysing && areAssetsDirty(book, ledger);
  // Unlike the list in SetupView, this one also covers unsaved order and skipped files, and the
  // button in the head shows it even when the section is folded.
  const issues = buildBookIssues(book, {
    isForced,
    sourceWarnings: ledger?.source.warnings,
    areAssetsDirty: isDirty,
    duplicates: duplicates.map(({ fileName }) => fileName),
  });
  // One job serves the whole book and is passed to each row; retrying likewise acts on the book,
  // whichever row it is started from.
  const job = latestBookImportJob(jobs, book);
  // A volume the ledger does not know gets an undefined row. Duplicates come after the volumes,
  // without position or ordering props, so they cannot be dragged; their key joins asset id and
  // file name to keep two with the same id apart.
  return (
    <section className={classes('section', style.panel)} aria-label="原文">
      <div className={`row-flex ${style.head}`}>
        <button
          type="button"
          className="fold"
          aria-expanded={isOpen}
          onClick={() => setWish(!isOpen)}
        >
          <Icon of={isOpen ? ChevronDown : ChevronRight} size={14} />
          <b>原文 · {book.assets.length}</b>
        </button>
        <IssueButton issues={issues} />
        {!isOpen && <span className="cut faint">{summaryOf(book)}</span>}
        <span className="grow" />
        {isOpen && book.assets.length > 1 && <span className="cut faint">拖动排序</span>}
        <Button isSmall icon={Plus} onClick={() => openDialog({ kind: 'add-txt', book })}>
          添加 TXT
        </Button>
      </div>
      {book.assets.length > 0 && <SourceCheck book={book} />}
      {isOpen && isDirty && <p className="is-warning">{DIRTY}</p>}
      {isOpen && book.assets.length === 0 && (
        <p className="section-none">这本书还没有 TXT 资产，先添加一个 TXT。</p>
      )}
      {isOpen && book.assets.length > 0 && (
        <ol className={style.volumes}>
          {book.assets.map((asset, index) => (
            <VolumeRow
              key={asset.assetId}
              asset={asset}
              position={index + 1}
              row={rows.find(({ assetId }) => assetId === asset.assetId)}
              job={job}
              ordering={orderingOf(asset.assetId)}
              onRetry={() => retryImport(book)}
            />
          ))}
          {duplicates.map((row) => (
            <li key={`${row.assetId}-${row.fileName}`}>
              <span />
              <p className={style.name}>
                <span className="tag tag-warning">已跳过</span>
                <span className="cut">{row.fileName}</span>
              </p>
              <p>
                {row.rangeLabel} · {row.chapterLabel} · 文件标识 {row.fingerprintLabel} ·{' '}
                {row.batchLabel} · {row.uploadedAtLabel}
              </p>
            </li>
          ))}
        </ol>
      )}
      {ledger && <CoverageRecord ledger={ledger} />}
    </section>
  );
}
