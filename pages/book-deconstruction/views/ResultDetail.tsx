import { Button } from '../../kit/Button';
import { LANDING } from '../../shell/keptFocus';
import {
  filesOfVersion,
  isForcedRecord,
  recordStatusKind,
  recordVersionDir,
  resolveFile,
} from '../model/artifacts';
import { reportErrorIssue } from '../model/issueTexts';
import { buildReportView } from '../model/outcomeTexts';
import type { DeconstructionRecord } from '../model/records';
import { askDeleteRecord, continueRecord, openFolder, openReader } from '../state/resultActions';
import { openDialog, useParts, useWorkbench } from '../state/workbench';
import { ArtifactTree, type useClosedFolders } from './ArtifactTree';
import { AuditSection } from './AuditSection';
import { IssueButton } from './Issues';
import { FORCED_HINT, STATUS } from './recordStatus';
import style from './results.module.css';
import { useActiveRuns } from './useActiveRuns';

function Summary({
  record,
  paths,
}: {
  readonly record: DeconstructionRecord;
  readonly paths: readonly string[] | undefined;
}) {
  const ledger = useWorkbench((state) => state.ledger);
  const [text, tone] = STATUS[recordStatusKind(record, ledger, useActiveRuns())];
  const report = buildReportView(ledger, record.id, paths ?? []);
  if (!report) return <p className={style.none}>这次拆解还没有可汇报的内容。</p>;
  const { outcome, artifactCount, blockedLabel, coveredLabel, uncoveredLabel } = report;
  const issue = reportErrorIssue(report);
  const isForced = isForcedRecord(record.id, ledger);
  const count = artifactCount > 0 ? `${artifactCount} 份成品` : '还没有成品';
  return (
    <>
      <p className={style.verdict}>
        <span className={tone}>{outcome.label === text ? text : `${text} · ${outcome.label}`}</span>
        <IssueButton issues={issue ? [issue] : []} />
        {isForced && (
          <span className="tag tag-warning" title={FORCED_HINT}>
            强制拆解
          </span>
        )}
        <b>{record.taskName}</b>
      </p>
      <p className="muted">{outcome.headline}</p>
      {isForced && <p className="is-warning">这次是按你的确认强制拆的，章号请自行核对。</p>}
      {report.formerScopeLabel && (
        <p className="is-warning">
          这本书后来重新分过章，成品里的章号还是当时的（{report.formerScopeLabel}）。
        </p>
      )}
      <dl className="facts">
        <dt>范围</dt>
        <dd>{report.scopeLabel}</dd>
        <dt>成品</dt>
        <dd>{paths ? count : '正在读取…'}</dd>
        {blockedLabel && (
          <>
            <dt>检查</dt>
            <dd>{blockedLabel}</dd>
          </>
        )}
        <dt>全书进度</dt>
        <dd className={style.whole}>
          <span>已拆 {coveredLabel} ·</span> <span>未拆 {uncoveredLabel}</span>
        </dd>
      </dl>
    </>
  );
}

/** One deconstruction: how it went, what can be done with it, and its files. */
export function ResultDetail({
  record,
  folding,
}: {
  readonly record: DeconstructionRecord;
  readonly folding: ReturnType<typeof useClosedFolders>;
}) {
  const { ledger, files, filePath } = useParts('ledger', 'files', 'filePath');
  const { id, bookId, bookTitle, taskName } = record;
  const versionDir = recordVersionDir(id, ledger);
  const own = files && filesOfVersion(files, versionDir);
  const others = files && own ? files.length - own.length : 0;
  const isWhole = recordStatusKind(record, ledger, useActiveRuns()) === 'ok';
  const openFile = (path: string) =>
    openReader(record, versionDir ? `${versionDir}/${path}` : path);
  return (
    <div className={style.detail}>
      <Summary record={record} paths={own?.map(({ path }) => path)} />
      {versionDir && (
        <AuditSection bookId={bookId} versionDir={versionDir} isWhole={isWhole} isNarrow />
      )}
      <Button
        isWide
        {...LANDING}
        aria-label={`打开《${bookTitle}》的完整浏览`}
        onClick={() => openReader(record)}
      >
        打开完整浏览
      </Button>
      <div className={style.acts}>
        <button
          type="button"
          aria-label={`把《${bookTitle}》的这次拆解导入写作项目`}
          onClick={() => openDialog({ kind: 'import', record })}
        >
          导入写作项目
        </button>
        <button
          type="button"
          aria-label={`打开《${bookTitle}》成品所在的文件夹`}
          onClick={() => openFolder(bookId, versionDir)}
        >
          打开所在文件夹
        </button>
        <button
          type="button"
          aria-label={`继续拆更多章节：${taskName}`}
          onClick={() => continueRecord(record, 'expand')}
        >
          继续拆更多章节
        </button>
        <button
          type="button"
          aria-label={`换重点再拆：${taskName}`}
          onClick={() => continueRecord(record, 'refocus')}
        >
          换重点再拆
        </button>
        <button
          type="button"
          className="is-danger"
          aria-label={`删除拆解：${taskName}`}
          onClick={() => askDeleteRecord(record)}
        >
          删除
        </button>
      </div>
      <h3>成品文件 · {own ? own.length : '…'}</h3>
      {own && own.length > 0 && (
        <ArtifactTree
          folding={folding}
          label="成品文件"
          files={own}
          selectedPath={resolveFile(own, filePath.replace(`${versionDir}/`, ''))?.path}
          onSelect={openFile}
        />
      )}
      {!own && <p className={`fine ${style.note}`}>正在读取成品文件…</p>}
      {own?.length === 0 && <p className={`fine ${style.note}`}>这次拆解还没有成品文件。</p>}
      {others > 0 && (
        <p className={`fine ${style.note}`}>
          另有 {others} 份成品在别的版本里，可在「打开完整浏览」里看到全部版本。
        </p>
      )}
    </div>
  );
}
