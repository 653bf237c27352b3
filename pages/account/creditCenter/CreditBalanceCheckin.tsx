import { ArrowRight, CalendarCheck, Check } from 'lucide-react';
import { grouped } from '../../../shared/numbers';
import type { DailyCheckinStatus } from '../../../shared/records/credits';
import { Button } from '../../kit/Button';
import { classes } from '../../kit/classes';
import { Icon } from '../../kit/Icon';
import { useAuthStore } from '../../stores/authStore';
import { useSettingsStore } from '../../stores/settingsStore';
import { displayNameOf } from '../displayName';
import { UserAvatar } from '../UserAvatar';
import styles from './creditCenter.module.css';
import { Hint } from './Hint';

const PRICES = 'DeepSeek 模型按固定价格计费，不区分时段；具体价格以模型列表为准';

function Who() {
  const { state } = useAuthStore();
  if (state.status !== 'signed-in') return null;
  const name = displayNameOf(state.user);
  return (
    <p className={`row-flex ${styles.who}`}>
      <UserAvatar user={state.user} name={name} size={24} />
      <span className="cut">{name}</span>
    </p>
  );
}

const checkinLabel = (status: DailyCheckinStatus | undefined) =>
  status ? `${status.checkedIn ? '已签到' : '签到'} +${grouped(status.points)}` : '签到';

/** How many credits the author has, and today's check-in. */
export function CreditBalanceCheckin({
  available,
  checkin,
  checkingIn,
  onCheckin,
}: {
  /** Null while they are not known. */
  readonly available: number | null;
  readonly checkin: DailyCheckinStatus | undefined;
  readonly checkingIn: boolean;
  readonly onCheckin: () => void;
}) {
  const canCheckIn = checkin && !checkin.checkedIn && checkin.points > 0 && !checkingIn;
  return (
    <section className={styles.purse}>
      <Who />
      <p className={classes('line', styles.sum, 'num', available === null && styles.isUnknown)}>
        {available === null ? '—' : grouped(available)}
        <span>
          可用
          <Hint label="峰值计费说明" text={PRICES} />
        </span>
      </p>
      <div className="row-flex">
        <Button
          tone="primary"
          icon={checkin?.checkedIn ? Check : CalendarCheck}
          isBusy={checkingIn}
          disabled={!canCheckIn}
          onClick={onCheckin}
        >
          {checkinLabel(checkin)}
        </Button>
        <Button onClick={() => useSettingsStore.getState().showInvitation('payment_dialog')}>
          邀请好友得算力
          <Icon of={ArrowRight} size={14} />
        </Button>
      </div>
    </section>
  );
}
