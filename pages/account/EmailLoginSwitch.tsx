import { SettingRow } from '../kit/SettingRow';
import { Switch } from '../kit/Toggle';
import { setEmailLoginVisible } from './loginMethods';
import { useLoginMethodSettings } from './useLoginMethods';

/** The row of the internal settings that offers signing in by e-mail. */
export function EmailLoginSwitch() {
  const { email } = useLoginMethodSettings();
  return (
    <section aria-label="登录入口">
      <SettingRow label="邮箱登录" note="在登录方式中显示邮箱入口">
        <Switch label="邮箱登录" isOn={email} onChange={setEmailLoginVisible} />
      </SettingRow>
    </section>
  );
}
