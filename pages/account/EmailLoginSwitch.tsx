import { Switch } from '../kit/Choice';
import { setEmailLoginVisible } from './loginMethods';
import { useLoginMethodSettings } from './useLoginMethods';

/** The row of the internal settings that offers signing in by e-mail. */
export function EmailLoginSwitch() {
  const { email } = useLoginMethodSettings();
  return (
    <section aria-label="登录入口">
      <h3>登录入口</h3>
      <div className="setting-row">
        <div>
          <p>邮箱登录</p>
          <p className="muted">在登录方式中显示邮箱入口</p>
        </div>
        <Switch label="邮箱登录" isOn={email} onChange={setEmailLoginVisible} />
      </div>
    </section>
  );
}
