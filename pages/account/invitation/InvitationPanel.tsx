import { ChevronRight } from 'lucide-react';
import type { ReactNode } from 'react';
import type { InvitationStatus } from '../../../shared/records/credits';
import { Button } from '../../kit/Button';
import { Icon } from '../../kit/Icon';
import styles from './invitation.module.css';
import { recordLabel } from './invitationTexts';
import { RedeemForm } from './RedeemForm';
import { Rewards } from './Rewards';
import { Share } from './Share';
import type { Invitation } from './useInvitation';

const RECENT_RECORDS = 5;

const Fold = ({ title, children }: { readonly title: string; readonly children: ReactNode }) => (
  <details className={styles.fold}>
    <summary className="apart">
      {title}
      <Icon of={ChevronRight} />
    </summary>
    {children}
  </details>
);

const Records = ({ records, copy }: InvitationStatus) => (
  <section className={styles.records}>
    <h3>
      邀请记录
      <span className="faint num">{records.length} 位好友</span>
    </h3>
    {records.length === 0 && <p className="faint">{copy.dialog.recordsEmpty}</p>}
    <ul>
      {records.slice(0, RECENT_RECORDS).map((record) => (
        <li key={`${record.boundAt} ${record.maskedName}`}>
          <span className="cut">{record.maskedName}</span>
          <span className={record.points ? 'num' : 'faint'}>{recordLabel(record)}</span>
        </li>
      ))}
    </ul>
  </section>
);

export function InvitationPanel({
  source,
  onClose,
  status,
  isLoading,
  setStatus,
  reload,
}: Invitation & { readonly source: string; readonly onClose: () => void }) {
  if (!status && isLoading) {
    return (
      <div
        className={`stack ${styles.placeholder}`}
        aria-busy="true"
        role="status"
        aria-label="正在读取邀请信息"
      >
        <i className="skeleton" />
        <i className="skeleton" />
      </div>
    );
  }
  if (!status) {
    return (
      <div className="empty">
        <p>无法读取邀请信息。</p>
        <Button isSmall onClick={reload}>
          重试
        </Button>
      </div>
    );
  }
  if (!status.campaign.enabled) {
    return (
      <div className="empty">
        <p>
          <b>邀请活动暂未开放</b>
          活动开启后会在这里看到邀请链接与进度。
        </p>
        <Button isSmall onClick={onClose}>
          关闭
        </Button>
      </div>
    );
  }
  return (
    <>
      <Rewards {...status} />
      <Share status={status} source={source} />
      <Fold title="我有好友的邀请码">
        {status.hasRedeemed ? (
          <p className="muted">
            你已绑定好友，{status.invitationCompleted ? '邀请奖励已到账' : '产生算力消耗后生效'}。
          </p>
        ) : (
          <RedeemForm onRedeemed={setStatus} />
        )}
      </Fold>
      <Records {...status} />
      <Fold title="活动规则">
        <p className={styles.rules}>{status.copy.dialog.rules}</p>
      </Fold>
    </>
  );
}
