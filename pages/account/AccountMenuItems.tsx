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
import { grouped } from '../../shared/numbers';
import type { AccountUser } from '../../shared/records/account';
import { bridge } from '../bridge/bridge';
import { MenuItem, MenuSeparator } from '../kit/Menu';
import { useAuthStore } from '../stores/authStore';
import { useCreditBalance } from '../stores/creditBalance';
import { errorText } from '../stores/errorText';
import { useFeatureReleases } from '../stores/featureReleases';
import { useSettingsStore } from '../stores/settingsStore';
import { toast } from '../stores/toastStore';
import { displayNameOf } from './displayName';
import { UserAvatar } from './UserAvatar';

/** Opens a page in the author's browser. */
const outside = (open: () => Promise<void>) =>
  open().catch((error) => toast.error(errorText(error, '无法打开页面')));

const Unseen = ({ count }: { readonly count: number }) => (
  <span className="badge badge-accent">{count > 99 ? '99+' : count}</span>
);

/** What opens above the author's name. */
export function AccountMenuItems({ user }: { readonly user: AccountUser }) {
  const signOut = useAuthStore((store) => store.signOut);
  const available = useCreditBalance((store) => store.available);
  const unseenCount = useFeatureReleases((store) => store.unseenCount);
  const { setSettingsPanelOpen, showAccountDialog, showCreditCenter, showInvitation } =
    useSettingsStore.getState();
  const name = displayNameOf(user);
  return (
    <>
      <div className="account-head">
        <UserAvatar user={user} name={name} size={40} />
        <div className="cut">
          <b className="cut">{name}</b>
          {user.phone && <p className="faint num">{user.phone}</p>}
        </div>
      </div>
      <p className="account-balance">
        剩余算力
        <b>{available === null ? '--' : grouped(available)}</b>
      </p>
      <MenuSeparator />
      <MenuItem icon={User} onSelect={() => showAccountDialog('profile')}>
        个人信息
      </MenuItem>
      <MenuItem icon={Fuel} onSelect={() => showCreditCenter('tasks')}>
        算力加油站
      </MenuItem>
      <MenuItem icon={Gift} onSelect={() => showInvitation('account_menu')}>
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
      <MenuItem icon={Settings} onSelect={() => setSettingsPanelOpen(true)}>
        设置
      </MenuItem>
      <MenuItem icon={MessageSquareWarning} onSelect={() => outside(bridge.openFeedback)}>
        反馈问题
      </MenuItem>
      <MenuSeparator />
      <MenuItem icon={LogOut} onSelect={() => void signOut()}>
        退出登录
      </MenuItem>
    </>
  );
}
