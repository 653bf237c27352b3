import { LogOut, Settings } from 'lucide-react';
import { useCallback, useEffect, useRef, useState } from 'react';
import { LOGIN_METHOD_LABELS } from '../../shared/loginMethods';
import type { AccountUser } from '../../shared/records/account';
import { bridge } from '../bridge/bridge';
import { Button, IconButton } from '../kit/Button';
import { Menu, MenuItem, MenuSeparator } from '../kit/Menu';
import { withShortcutHint } from '../kit/shortcuts';
import { useAuthStore } from '../stores/authStore';
import { useSettingsStore } from '../stores/settingsStore';
import styles from './AccountCorner.module.css';
import { UserAvatar } from './UserAvatar';
import { useLoginMethods } from './useLoginMethods';

const openSettings = () => useSettingsStore.getState().setSettingsPanelOpen(true);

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
  const { state, signIn } = useAuthStore();
  const methods = useLoginMethods();
  return (
    <>
      <fieldset className={styles.methods} aria-label="登录方式">
        {methods.map((method) => (
          <Button
            key={method}
            disabled={state.status === 'loading'}
            onClick={() => void signIn(method)}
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
        onClick={openSettings}
      />
    </>
  );
}

/** An empty name that the author has chosen counts as one. */
const displayNameOf = ({ nickname, phone, email }: AccountUser): string =>
  nickname ?? phone ?? email ?? '已登录用户';

/** The author's credits; null while they are not known. */
function useCreditBalance() {
  const [available, setAvailable] = useState<number | null>(null);
  const lastAsked = useRef(0);
  const refresh = useCallback(async () => {
    lastAsked.current += 1;
    const asked = lastAsked.current;
    const answer = await bridge.getCreditBalance().catch((error) => {
      useAuthStore.getState().handleAuthenticationFailure(error);
    });
    if (asked === lastAsked.current) setAvailable(answer?.available ?? null);
  }, []);
  useEffect(() => {
    void refresh();
    return () => {
      lastAsked.current += 1;
    };
  }, [refresh]);
  return { available, refresh };
}

function AccountMenu({ user }: { readonly user: AccountUser }) {
  const signOut = useAuthStore((store) => store.signOut);
  const { available, refresh } = useCreditBalance();
  const name = displayNameOf(user);
  return (
    <Menu
      side="top"
      className={styles.menu}
      onOpenChange={(open) => {
        if (!open) return;
        void refresh();
        void useSettingsStore.getState().refreshChatModels();
      }}
      trigger={
        <button type="button" className="side-account">
          <UserAvatar user={user} name={name} />
          <span className="cut">{name}</span>
        </button>
      }
    >
      <header className={styles.head}>
        <UserAvatar user={user} name={name} size={40} />
        <div className="cut">
          <strong className="cut">{name}</strong>
          {user.phone && <p className="muted num">{user.phone}</p>}
        </div>
      </header>
      <p className={styles.balance}>
        <span className="muted">剩余算力</span>
        <strong className="num">{available?.toLocaleString('zh-CN') ?? '--'}</strong>
      </p>
      <MenuSeparator />
      <MenuItem icon={Settings} onSelect={openSettings}>
        设置
      </MenuItem>
      <MenuSeparator />
      <MenuItem icon={LogOut} onSelect={() => void signOut()}>
        退出登录
      </MenuItem>
    </Menu>
  );
}
