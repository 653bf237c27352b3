import { Fuel, Settings } from 'lucide-react';
import { Suspense, useEffect } from 'react';
import { LOGIN_METHOD_LABELS } from '../../shared/loginMethods';
import type { AccountUser } from '../../shared/records/account';
import { Button, IconButton } from '../kit/Button';
import { laterPart } from '../kit/laterPart';
import { Menu } from '../kit/Menu';
import { withShortcutHint } from '../kit/shortcuts';
import { useAuthStore } from '../stores/authStore';
import { refreshDailyCheckin, useCreditBalance } from '../stores/creditBalance';
import { useSettingsStore } from '../stores/settingsStore';
import styles from './AccountCorner.module.css';
import { displayNameOf } from './displayName';
import { UserAvatar } from './UserAvatar';
import { useLoginMethods } from './useLoginMethods';
import { useSignInPage } from './useSignInPage';

export const AccountMenuItems = laterPart(
  async () => (await import('./AccountMenuItems')).AccountMenuItems,
);

/** The author's name with the way into the account, or the buttons to sign in. */
export function AccountCorner() {
  const { state } = useAuthStore();
  return state.status === 'signed-in' ? (
    <AccountMenu key={state.user.id} user={state.user} />
  ) : (
    <SignInButtons />
  );
}

function SignInButtons() {
  const { state } = useAuthStore();
  const { opening, open } = useSignInPage();
  const methods = useLoginMethods();
  return (
    <>
      <fieldset className={`wrap-tags ${styles.methods}`} aria-label="登录方式">
        {methods.map((method) => (
          <Button
            key={method}
            disabled={state.status === 'loading'}
            isBusy={opening === method}
            onClick={() => void open(method)}
          >
            {LOGIN_METHOD_LABELS[method]}
          </Button>
        ))}
        {state.status === 'error' && (
          <p className={styles.failure} role="status" title={state.error}>
            登录失败，点击重试
          </p>
        )}
      </fieldset>
      <IconButton
        icon={Settings}
        title={withShortcutHint('设置', 'settings')}
        onClick={() => useSettingsStore.getState().setSettingsPanelOpen(true)}
      />
    </>
  );
}

function refreshCredits(): void {
  useCreditBalance.getState().onBalanceChanged();
  void refreshDailyCheckin();
}

function AccountMenu({ user }: { readonly user: AccountUser }) {
  const hasPendingCheckin = useSettingsStore((settings) => settings.hasPendingDailyCheckin);
  useEffect(() => {
    refreshCredits();
    return () => {
      useCreditBalance.getState().reset();
      useSettingsStore.getState().setDailyCheckinPending(false);
    };
  }, []);
  const name = displayNameOf(user);
  return (
    <>
      <Menu
        side="top"
        className={styles.menu}
        onOpenChange={(open) => {
          if (!open) return;
          refreshCredits();
          void useSettingsStore.getState().refreshChatModels();
        }}
        trigger={
          <button type="button" className="side-account">
            <UserAvatar user={user} name={name} />
            <span className="cut">{name}</span>
          </button>
        }
      >
        <Suspense>
          <AccountMenuItems user={user} />
        </Suspense>
      </Menu>
      <span className={styles.credits}>
        <IconButton
          icon={Fuel}
          title="算力加油站"
          onClick={() => useSettingsStore.getState().showCreditCenter('tasks')}
        />
        {hasPendingCheckin && <i className="dot" role="img" aria-label="今天还没签到" />}
      </span>
    </>
  );
}
