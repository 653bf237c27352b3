import {
  BookOpen,
  Fuel,
  Gift,
  LogOut,
  MessageSquareWarning,
  Settings,
  Sparkles,
  User,
  UserCog,
} from 'lucide-react';
import { useEffect } from 'react';
import { LOGIN_METHOD_LABELS } from '../../shared/loginMethods';
import type { AccountUser } from '../../shared/records/account';
import { bridge } from '../bridge/bridge';
import { Button, IconButton } from '../kit/Button';
import { Menu, MenuItem, MenuSeparator } from '../kit/Menu';
import { withShortcutHint } from '../kit/shortcuts';
import { useAuthStore } from '../stores/authStore';
import { refreshDailyCheckin, useCreditBalance } from '../stores/creditBalance';
import { errorText } from '../stores/errorText';
import { useFeatureReleases } from '../stores/featureReleases';
import { useSettingsStore } from '../stores/settingsStore';
import { toast } from '../stores/toastStore';
import styles from './AccountCorner.module.css';
import { displayNameOf } from './displayName';
import { UserAvatar } from './UserAvatar';
import { useLoginMethods } from './useLoginMethods';
import { useSignInPage } from './useSignInPage';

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
  const { state } = useAuthStore();
  const { opening, open } = useSignInPage();
  const methods = useLoginMethods();
  return (
    <>
      <fieldset className={styles.methods} aria-label="登录方式">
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
        onClick={openSettings}
      />
    </>
  );
}

const openInvitation = () => useSettingsStore.getState().showInvitation('account_menu');
const openCreditCenter = () => useSettingsStore.getState().showCreditCenter('tasks');

/** Opens a page in the author's browser. */
const outside = (open: () => Promise<void>) =>
  open().catch((error) => toast.error(errorText(error, '无法打开页面')));

const Unseen = ({ count }: { readonly count: number }) => (
  <span className="badge badge-accent">{count > 99 ? '99+' : count}</span>
);

function refreshCredits(): void {
  useCreditBalance.getState().onBalanceChanged();
  void refreshDailyCheckin();
}

function AccountMenu({ user }: { readonly user: AccountUser }) {
  const signOut = useAuthStore((store) => store.signOut);
  const available = useCreditBalance((store) => store.available);
  const hasPendingCheckin = useSettingsStore((settings) => settings.hasPendingDailyCheckin);
  const unseenCount = useFeatureReleases((store) => store.unseenCount);
  const { showAccountDialog } = useSettingsStore.getState();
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
        <header className="account-head">
          <UserAvatar user={user} name={name} size={40} />
          <div className="cut">
            <b className="cut">{name}</b>
            {user.phone && <p className="faint num">{user.phone}</p>}
          </div>
        </header>
        <p className="account-balance">
          剩余算力
          <b>{available?.toLocaleString('zh-CN') ?? '--'}</b>
        </p>
        <MenuSeparator />
        <MenuItem icon={User} onSelect={() => showAccountDialog('profile')}>
          个人信息
        </MenuItem>
        <MenuItem icon={Fuel} onSelect={openCreditCenter}>
          算力加油站
        </MenuItem>
        <MenuItem icon={Gift} onSelect={openInvitation}>
          邀请好友
        </MenuItem>
        <MenuItem
          icon={Sparkles}
          end={unseenCount > 0 && <Unseen count={unseenCount} />}
          onSelect={() => showAccountDialog('releases')}
        >
          版本更新
        </MenuItem>
        <MenuItem icon={BookOpen} onSelect={() => outside(bridge.openTutorial)}>
          使用手册
        </MenuItem>
        <MenuItem icon={UserCog} onSelect={() => outside(bridge.openAccountManagement)}>
          管理账号
        </MenuItem>
        <MenuItem icon={Settings} onSelect={openSettings}>
          设置
        </MenuItem>
        <MenuItem icon={MessageSquareWarning} onSelect={() => outside(bridge.openFeedback)}>
          反馈问题
        </MenuItem>
        <MenuSeparator />
        <MenuItem icon={LogOut} onSelect={() => void signOut()}>
          退出登录
        </MenuItem>
      </Menu>
      <span className={styles.credits}>
        <IconButton icon={Fuel} title="算力加油站" onClick={openCreditCenter} />
        {hasPendingCheckin && <i className="dot" role="img" aria-label="今天还没签到" />}
      </span>
    </>
  );
}
