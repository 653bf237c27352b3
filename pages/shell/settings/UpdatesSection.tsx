import { Button } from '../../kit/Button';
import { classes } from '../../kit/classes';
import { SettingRow } from '../../kit/SettingRow';
import { useAppUpdateStore } from '../../stores/appUpdateStore';
import { pagesRelease } from '../../stores/pagesRelease';
import { interfaceReloadGuard } from '../interfaceReloadGuard';
import styles from '../updates/updates.module.css';
import {
  appUpdateStatusText,
  formatTransferSize,
  installLabel,
  isInstalling,
  releaseDay,
} from '../updates/updateTexts';

export function UpdatesSection() {
  const status = useAppUpdateStore((updates) => updates.status);
  const { check, install } = useAppUpdateStore.getState();
  const isInstallingNow = isInstalling(status);
  const isBusy = status?.checking || status?.downloading || isInstallingNow;
  const canInstall = status?.canInstall === true;
  return (
    <>
      <SettingRow label="界面版本" note={pagesRelease() ?? '内置页面'}>
        <Button isSmall onClick={() => void interfaceReloadGuard()}>
          刷新界面
        </Button>
      </SettingRow>
      <SettingRow label="当前版本" note="latest 更新源">
        <span className="num muted">{status?.currentVersion ?? '读取中'}</span>
      </SettingRow>
      <SettingRow label="更新状态">
        <UpdateStatusLines />
      </SettingRow>
      <div className={styles.actions}>
        <Button isSmall disabled={!status?.supported || isBusy} onClick={check}>
          立即检查
        </Button>
        <Button isSmall disabled={!canInstall || isInstallingNow} onClick={install}>
          {installLabel(status)}
        </Button>
      </div>
      {canInstall && window.quenda?.platform === 'win32' && (
        <p className="setting-note">更新将重启软件，可能需要一段时间，请耐心等待。</p>
      )}
    </>
  );
}

function UpdateStatusLines() {
  const status = useAppUpdateStore((updates) => updates.status);
  const { downloading, progress, releaseDate, message, error, logPath, releaseNotes } =
    status ?? {};
  const sizes = [progress?.transferred, progress?.total].map(formatTransferSize).filter(Boolean);
  return (
    <div className={styles.lines}>
      <p className={classes('muted', error && 'is-danger')}>{appUpdateStatusText(status)}</p>
      {downloading && progress && <p className="setting-note num">{sizes.join(' / ')}</p>}
      {releaseDate && <p className="setting-note">发布于 {releaseDay(releaseDate)}</p>}
      {message && <p className="setting-note">{message}</p>}
      {error && logPath && <p className={classes('setting-note', styles.path)}>日志：{logPath}</p>}
      {releaseNotes && (
        <p className={classes('setting-note', 'clamp-3', styles.brief)}>{releaseNotes}</p>
      )}
    </div>
  );
}
