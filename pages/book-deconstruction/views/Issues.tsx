import { CircleAlert, Info } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { Button, IconButton } from '../../kit/Button';
import { classes } from '../../kit/classes';
import { Dialog } from '../../kit/Dialog';
import { Icon } from '../../kit/Icon';
import dialogs from '../dialogs/dialogs.module.css';
import { isBlocking, type WorkbenchIssue } from '../model/issueTexts';
import type { ReferenceBook } from '../model/records';
import { openDialog, shownBook, useWorkbench } from '../state/workbench';
import style from './issues.module.css';

interface IssueList {
  readonly issues: readonly WorkbenchIssue[];
}

function IssueDetailsDialog({ issues, onClose }: IssueList & { readonly onClose: () => void }) {
  const book = useWorkbench(shownBook);
  const openChapters = (shown: ReferenceBook) => {
    onClose();
    openDialog({ kind: 'chapters', book: shown });
  };
  return (
    <Dialog
      open
      onOpenChange={onClose}
      width={520}
      className="dialog-tall"
      badge={<small className={dialogs.eyebrow}>拆书</small>}
      title="问题详情"
      description="下面是具体原因与可以直接照着做的处理建议。"
      footer={<Button onClick={onClose}>关闭</Button>}
    >
      <ul className={`stack ${style.list}`}>
        {issues.map((issue) => {
          const tone = isBlocking(issue) ? 'danger' : 'warning';
          return (
            <li key={issue.id}>
              <header>
                <Icon of={CircleAlert} className={`is-${tone}`} />
                <b>{issue.title}</b>
                <span className={`tag tag-${tone}`}>{isBlocking(issue) ? '需处理' : '提示'}</span>
              </header>
              {issue.detail && <p className={style.detail}>{issue.detail}</p>}
              {issue.action && (
                <p>
                  {issue.action}
                  {issue.isOfChapters && book && (
                    <button type="button" className={style.way} onClick={() => openChapters(book)}>
                      核对章节清单
                    </button>
                  )}
                </p>
              )}
            </li>
          );
        })}
      </ul>
    </Dialog>
  );
}

/** A sign that something is amiss, which tells what and what to do. */
export function IssueButton({ issues }: IssueList) {
  const [isOpen, setIsOpen] = useState(false);
  if (issues.length === 0) return null;
  const isUrgent = issues.some(isBlocking);
  const label = isUrgent ? `有 ${issues.length} 项问题，需要处理` : `有 ${issues.length} 项提示`;
  return (
    <>
      <IconButton
        icon={CircleAlert}
        isSmall
        title={label}
        aria-label={`${label}，点开看详情`}
        className={isUrgent ? 'is-danger' : 'is-warning'}
        onClick={() => setIsOpen(true)}
      />
      {isOpen && <IssueDetailsDialog issues={issues} onClose={() => setIsOpen(false)} />}
    </>
  );
}

/** What blocks, in one line; nothing when nothing does. */
export function IssueBanner({
  issues,
  hasReason = false,
}: IssueList & {
  /** Whether the reason stands beside the title. */ readonly hasReason?: boolean;
}) {
  const [isOpen, setIsOpen] = useState(false);
  const blocking = issues.filter(isBlocking);
  const [first] = blocking;
  if (!first) return null;
  const more = blocking.length > 1 ? `等 ${blocking.length} 项` : '';
  return (
    <div className={classes('notice notice-danger', style.notice)} role="alert">
      <Icon of={CircleAlert} />
      <p className="cut">
        {first.title}
        {more}
        {hasReason && `　${first.detail}`}
      </p>
      <button type="button" onClick={() => setIsOpen(true)}>
        查看详情
      </button>
      {isOpen && <IssueDetailsDialog issues={issues} onClose={() => setIsOpen(false)} />}
    </div>
  );
}

const NOTICE_ICONS = { info: Info, warning: CircleAlert, danger: CircleAlert };

/** A line that the author should read, with more behind it. */
export function NoticeBox({
  tone = 'info',
  detail,
  detailLabel = '为什么',
  children,
}: {
  readonly tone?: keyof typeof NOTICE_ICONS;
  readonly detail?: string;
  readonly detailLabel?: string;
  readonly children: ReactNode;
}) {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <div
      className={classes(`notice notice-${tone}`, style.notice)}
      role={tone === 'danger' ? 'alert' : 'status'}
    >
      <Icon of={NOTICE_ICONS[tone]} />
      <p>{children}</p>
      {detail && (
        <button type="button" aria-expanded={isOpen} onClick={() => setIsOpen(!isOpen)}>
          {isOpen ? '收起' : detailLabel}
        </button>
      )}
      {detail && isOpen && <p className={style.more}>{detail}</p>}
    </div>
  );
}

const SUMMARY_LENGTH = 56;

/** What went wrong on the page; a long reason is folded. */
export function PageError({ text }: { readonly text: string }) {
  const [first = '', ...rest] = text.split(/\r?\n/).flatMap((line) => line.trim() || []);
  if (!first) return null;
  const isLong = first.length > SUMMARY_LENGTH;
  const summary = isLong ? `${first.slice(0, SUMMARY_LENGTH)}…` : first;
  return (
    <NoticeBox
      tone="danger"
      detailLabel="查看原因"
      detail={isLong || rest.length > 0 ? text.trim() : undefined}
    >
      {summary}
    </NoticeBox>
  );
}
