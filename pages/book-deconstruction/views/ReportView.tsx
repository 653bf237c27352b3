import { CircleAlert, CircleCheck, Info } from 'lucide-react';
import { baseName } from '../../../shared/paths';
import { Button } from '../../kit/Button';
import { classes } from '../../kit/classes';
import { Icon } from '../../kit/Icon';
import { filesOfVersion, recordVersionDir } from '../model/artifacts';
import { isBlocking, reportErrorIssue } from '../model/issueTexts';
import { buildReportView, type DeconstructionReportView } from '../model/outcomeTexts';
import { backToSetup, continueUncovered } from '../state/resultActions';
import { openDialog, shownBook, useParts, useWorkbench } from '../state/workbench';
import { AuditSection } from './AuditSection';
import { BackButton } from './BackButton';
import { IssueBanner, IssueButton } from './Issues';
import style from './report.module.css';
import setupStyle from './setup.module.css';
import shop from './shop.module.css';

const FORCED =
  '这次开跑时章节边界未收敛，是按你的确认强制执行的。成品里的章号与卷内序号请对照原文核对后再引用，标了「待复核」的结论不要直接当事实用。';

function Head({
  report,
  bookTitle,
  taskName,
}: {
  readonly report: DeconstructionReportView;
  readonly bookTitle: string;
  readonly taskName: string | undefined;
}) {
  const { outcome, isForced } = report;
  const issue = reportErrorIssue(report);
  const issues = issue ? [issue] : [];
  const isGood = outcome.key === 'completed';
  const sign = outcome.tone === 'danger' ? CircleAlert : Info;
  return (
    <header className={style.head}>
      <p className={classes(style.badge, `is-${outcome.tone}`)}>
        <Icon of={isGood ? CircleCheck : sign} size={14} />
        {outcome.label}
        {isForced && <span className="tag tag-warning">强制拆解</span>}
        <IssueButton issues={issues} />
      </p>
      <h2>《{bookTitle}》拆解报告</h2>
      <p>{outcome.headline}</p>
      {taskName && <small>{taskName}</small>}
      {isForced && <p className="notice notice-warning">{FORCED}</p>}
      <IssueBanner issues={issues.filter(isBlocking)} />
    </header>
  );
}

function Facts({ report }: { readonly report: DeconstructionReportView }) {
  const { artifactCount, artifactGroups, hasUncovered } = report;
  const groups = artifactGroups.map(({ name }) => name).join('、');
  return (
    <dl className={style.facts}>
      <div>
        <dt>本次拆了哪些</dt>
        <dd>
          <b>{report.scopeLabel}</b>
          <p>
            {report.chapterCount} 章 · {report.profileLabel} · {report.batchLabel}
          </p>
          {report.blockedLabel && <p className="is-warning">{report.blockedLabel}</p>}
          <p>关注重点：{report.focusLabel}</p>
        </dd>
      </div>
      <div>
        <dt>拆出来哪些</dt>
        <dd>
          <b>{artifactCount > 0 ? `${artifactCount} 份成品` : '还没有成品'}</b>
          <p>{groups ? `分布在 ${groups}` : '这个范围还没有成品文件'}</p>
        </dd>
      </div>
      <div>
        <dt>全书进度</dt>
        <dd>
          <b>已拆 {report.coveredLabel}</b>
          <p className={classes(hasUncovered && 'is-warning')}>未拆 {report.uncoveredLabel}</p>
        </dd>
      </div>
    </dl>
  );
}

function Contents({
  report: { artifactCount, artifactGroups },
}: {
  readonly report: DeconstructionReportView;
}) {
  return (
    <section className={style.contents}>
      <h3>本次成品 · {artifactCount}</h3>
      {artifactCount === 0 && (
        <p className="section-none">这次还没有产出成品文件。可以查看未拆章节后继续拆解。</p>
      )}
      <div className={style.columns}>
        {artifactGroups.map(({ name, files }) => (
          <section key={name}>
            <h4 className="fine">
              {name} · {files.length}
            </h4>
            <ul>
              {files.map((path) => (
                <li key={path} title={path}>
                  {baseName(path)}
                </li>
              ))}
            </ul>
          </section>
        ))}
      </div>
    </section>
  );
}

/** What came of a run. It opens by itself once, when the run ends. */
export function ReportView() {
  const { ledger, files, reportRunId, records } = useParts(
    'ledger',
    'files',
    'reportRunId',
    'records',
  );
  const book = useWorkbench(shownBook);
  const versionDir = recordVersionDir(reportRunId, ledger);
  const paths = filesOfVersion(files ?? [], versionDir).map(({ path }) => path);
  const report = buildReportView(ledger, reportRunId, paths);
  const record = records.find(({ id }) => id === reportRunId);
  const leave = () => backToSetup(reportRunId);
  return (
    <>
      <div className={shop.scroll}>
        <BackButton onClick={leave}>返回项目</BackButton>
        {!report && files && <p className="section-none">这次拆解还没有可汇报的内容。</p>}
        {report && (
          <article className={style.report}>
            <Head
              report={report}
              bookTitle={book?.title ?? '当前参考书'}
              taskName={record?.taskName}
            />
            {book && versionDir && (
              <AuditSection
                bookId={book.id}
                versionDir={versionDir}
                isWhole={report.outcome.key === 'completed'}
              />
            )}
            <Facts report={report} />
            <Contents report={report} />
            {report.warnings.length > 0 && (
              <section className={style.warnings}>
                <h3 className="is-warning">需要注意 {report.warnings.length} 项</h3>
                <ul>
                  {report.warnings.map((warning) => (
                    <li key={warning}>{warning}</li>
                  ))}
                </ul>
              </section>
            )}
          </article>
        )}
      </div>
      {report && (
        <footer className={setupStyle.startBar}>
          <Button tone="primary" disabled={report.artifactCount === 0} onClick={leave}>
            查看成品文件
          </Button>
          <Button
            disabled={report.artifactCount === 0 || !record}
            onClick={() => record && openDialog({ kind: 'import', record })}
          >
            导入写作项目
          </Button>
          <Button
            tone="quiet"
            disabled={!report.hasUncovered}
            onClick={() => continueUncovered(reportRunId)}
          >
            {report.hasUncovered ? `继续拆未拆章节（${report.uncoveredLabel}）` : '全书已拆完'}
          </Button>
        </footer>
      )}
    </>
  );
}
