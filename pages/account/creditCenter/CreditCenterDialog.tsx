import { ArrowLeft, CircleAlert, ReceiptText } from 'lucide-react';
import { useEffect, useState } from 'react';
import { Button } from '../../kit/Button';
import { Dialog } from '../../kit/Dialog';
import { Icon } from '../../kit/Icon';
import { useSignedInUserId } from '../../stores/authStore';
import { type CreditCenterView, useSettingsStore } from '../../stores/settingsStore';
import { CreditBalanceCheckin } from './CreditBalanceCheckin';
import { CreditLedgerPanel } from './CreditLedgerPanel';
import styles from './creditCenter.module.css';
import { RewardTasksPanel } from './RewardTasksPanel';
import { useCreditAccount } from './useCreditAccount';

const views = {
  tasks: {
    title: '算力加油站',
    other: { view: 'ledger', label: '算力明细', icon: ReceiptText },
  },
  ledger: {
    title: '算力明细',
    description: '查看算力的获取、消耗与余额变化。',
    other: { view: 'tasks', label: '返回', icon: ArrowLeft },
  },
} as const;

/** The author's credits: how many there are, how to get more, and where they went. */
export function CreditCenterDialog() {
  const shown = useSettingsStore((settings) => settings.creditCenterView);
  const show = useSettingsStore((settings) => settings.showCreditCenter);
  // While it fades out, the dialog still shows what it showed.
  const [view, setView] = useState<CreditCenterView>('tasks');
  if (shown && shown !== view) setView(shown);
  const userId = useSignedInUserId();
  const { reload, ...account } = useCreditAccount(userId);
  const isOpen = shown !== null;
  const [attempt, setAttempt] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: who signs in meanwhile sees their own credits
  useEffect(() => (isOpen ? reload() : undefined), [isOpen, userId, attempt, reload]);
  /** What the service could not do for the balance it mostly could not do for the tasks either. */
  const retry = () => setAttempt(attempt + 1);
  const { other, ...head } = views[view];
  return (
    <Dialog
      open={isOpen}
      onOpenChange={(open) => !open && show(null)}
      className="dialog-tall"
      width={720}
      {...head}
    >
      <Button
        tone="quiet"
        isSmall
        icon={other.icon}
        className={styles.otherView}
        onClick={() => show(other.view)}
      >
        {other.label}
      </Button>
      {view === 'ledger' ? (
        <CreditLedgerPanel key={userId} />
      ) : (
        <>
          {account.error && (
            <p className="notice notice-danger" role="alert">
              <Icon of={CircleAlert} />
              <span className="grow">{account.error}</span>
              <button type="button" className="more" onClick={retry}>
                重试
              </button>
            </p>
          )}
          <CreditBalanceCheckin {...account} />
          <RewardTasksPanel
            key={`${userId} ${attempt}`}
            failureAbove={account.error}
            onBalanceChanged={reload}
            onRetry={retry}
          />
        </>
      )}
    </Dialog>
  );
}
