import type { CSSProperties } from 'react';
import { grouped } from '../../../shared/numbers';
import type { InvitationStatus } from '../../../shared/records/credits';
import { classes } from '../../kit/classes';
import styles from './invitation.module.css';
import { milestoneProgress } from './invitationTexts';

const at = (place: string) => ({ '--at': place }) as CSSProperties;

const milestoneRewardLabel = ({ points }: { readonly points: number }) => `${grouped(points)} 算力`;

/** What a friend is worth, and the rewards that add up. */
export function Rewards(status: InvitationStatus) {
  const { progress, milestones, signupBonus, inviteeBonus } = status;
  const { unlocked, next, goal, needed, placeOf } = milestoneProgress(status);
  return (
    <section>
      <p className="faint">每邀请 1 位好友</p>
      <p className={classes('line', styles.sum, 'num')}>
        +{grouped(progress.currentTier?.points ?? 0)}
        <span>算力</span>
      </p>
      <p className="muted">
        好友产生算力消耗即到账
        {signupBonus !== 0 && ` · 好友注册另送 ${signupBonus} 算力`}
        {inviteeBonus !== 0 && ` · 好友达标再送 ${inviteeBonus} 算力`}
      </p>
      <div className={styles.milesHead}>
        <b>累计奖励</b>
        <span>
          {next
            ? `再邀 ${needed} 位，解锁 ${milestoneRewardLabel(next)}`
            : '本期累计奖励已全部解锁'}
        </span>
        <span className="faint num">
          {unlocked} / {milestones.length} 已解锁
        </span>
      </div>
      <div className={styles.miles} style={at(placeOf(progress.validCount))}>
        <i
          role="progressbar"
          aria-label="距离下个累计奖励的进度"
          aria-valuemin={0}
          aria-valuemax={goal}
          aria-valuenow={Math.min(progress.validCount, goal)}
        />
        <ol>
          {milestones.map((milestone) => (
            <li
              key={milestone.threshold}
              className={classes(milestone.achieved && styles.isDone)}
              style={at(placeOf(milestone.threshold))}
            >
              <b className="num">{milestone.threshold} 位</b>
              <span className="num">{milestoneRewardLabel(milestone)}</span>
            </li>
          ))}
        </ol>
      </div>
    </section>
  );
}
