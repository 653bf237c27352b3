import { useState } from 'react';
import { baseName } from '../../../shared/paths';
import type { AuditReport } from '../../../shared/records/deconstructionAudit';
import { bridge } from '../../bridge/bridge';
import { classes } from '../../kit/classes';
import { useReading } from '../../stores/useReading';
import { type AuditGroup, groupAuditFindings } from '../model/audit';
import style from './audit.module.css';

const VERDICTS = {
  pass: { text: '拆解完成度 · 完整', tone: 'is-success' },
  warn: { text: '拆解完成度 · 部分完成', tone: 'is-warning' },
  fail: { text: '拆解完成度 · 未完成', tone: 'is-danger' },
};

const HOW_COUNTED =
  '完成度按「没有问题的成品占比」算，超过 80% 记完整，没有跑完的拆解除外；这里只核对能自动检查的项，文字有没有走样还得你自己看一遍。';

function Module({
  group: { name, isMissing, findings },
  isOpen,
}: {
  readonly group: AuditGroup;
  readonly isOpen: boolean;
}) {
  return (
    <div>
      <dt>
        {name}
        <span className={isMissing ? 'is-danger' : 'is-warning'}>
          {isMissing ? '缺失' : '未完全完成'}
        </span>
      </dt>
      {isOpen &&
        findings.map(({ file, message }) => (
          <dd key={`${file} ${message}`} title={file}>
            {file.includes('/') && <span className="faint">{baseName(file)}　</span>}
            {message}
          </dd>
        ))}
    </div>
  );
}

interface AuditView {
  /** Whether the run has done all that it was asked for: what it has left out cannot be checked. */
  readonly isWhole: boolean;
  readonly isNarrow?: boolean;
}

function AuditCard({
  report,
  isWhole,
  isNarrow,
}: AuditView & {
  readonly report: AuditReport;
}) {
  const [isOpen, setIsOpen] = useState(false);
  const { completion, errorCount, warnCount } = report;
  const status = report.status === 'pass' && !isWhole ? 'warn' : report.status;
  const groups = groupAuditFindings(report);
  const hasGroups = groups.length > 0;
  const written = isWhole ? '所有模块都完成了' : '写出来的部分没有问题';
  const allGood = status === 'fail' ? '一个成品都没有产出' : written;
  const share = `${Math.round(completion * 100)}%`;
  return (
    <section className={classes(style.audit, isNarrow && style.isNarrow)} aria-label="拆解完成度">
      <header>
        <b className={VERDICTS[status].tone}>{VERDICTS[status].text}</b>
        <span>{hasGroups ? `${groups.length} 个模块有问题` : allGood}</span>
        <span className="faint num">
          {isWhole ? `${share} 完成` : `已写出的 ${share} 没有问题`}
          {hasGroups && ` · ${errorCount} 项要处理 · ${warnCount} 项提示`}
        </span>
        <span className="grow" />
        {hasGroups && (
          <button
            type="button"
            className="more"
            aria-expanded={isOpen}
            onClick={() => setIsOpen(!isOpen)}
          >
            {isOpen ? '收起明细' : '看具体问题'}
          </button>
        )}
      </header>
      {hasGroups && (isOpen || !isNarrow) && (
        <dl>
          {groups.map((group) => (
            <Module key={group.name} group={group} isOpen={isOpen} />
          ))}
        </dl>
      )}
      {(isOpen || !hasGroups) && <p>{HOW_COUNTED}</p>}
    </section>
  );
}

/** What a machine can tell of the results of a run. Nothing when it cannot. */
export function AuditSection({
  bookId,
  versionDir,
  ...view
}: AuditView & {
  readonly bookId: string;
  readonly versionDir: string;
}) {
  const { value: report, phase } = useReading(
    () => bridge.auditDeconstruction(bookId, versionDir),
    `${bookId}/${versionDir}`,
  );
  if (phase === 'loading') {
    return (
      <p className="faint" role="status">
        正在核对拆解完成度…
      </p>
    );
  }
  return report && <AuditCard key={versionDir} report={report} {...view} />;
}
