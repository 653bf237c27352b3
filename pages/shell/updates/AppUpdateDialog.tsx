import type { AppUpdateStatus } from '../../../shared/records/shell';
import { Button } from '../../kit/Button';
import { classes } from '../../kit/classes';
import { Dialog } from '../../kit/Dialog';
import { ProgressBar } from '../../kit/ProgressBar';
import { useAppUpdateStore } from '../../stores/appUpdateStore';
import { useOpening } from '../../stores/quietMoment';
import { useDialogAnalytics } from '../../stores/useDialogAnalytics';
import styles from './updates.module.css';
import {
  appUpdateStatusText,
  formatTransferSize,
  installLabel,
  isInstalling,
  releaseDay,
  updateProgressLabel,
} from './updateTexts';

type Status = AppUpdateStatus | null;

function describe(status: Status): string {
  const { enforcement, version = '' } = status ?? {};
  if (enforcement?.required) {
    const { reason, minimumSupportedVersion = '' } = enforcement;
    return reason || `当前版本过旧，请更新到 ${minimumSupportedVersion} 或更高版本。`;
  }
  if (status?.canInstall) return `Inkloom ${version} 已下载，可立即重启更新。`;
  if (status?.updateAvailable) return `Inkloom ${version} 已可用。`;
  return 'Inkloom 会自动检查并下载桌面版更新。';
}

/** A new version on its way. While the maker requires it, nothing else can be done. */
export function AppUpdateDialog() {
  const status = useAppUpdateStore((updates) => updates.status);
  const isDialogOpen = useAppUpdateStore((updates) => updates.isDialogOpen);
  const { install, download, closeDialog } = useAppUpdateStore.getState();
  const required = status?.enforcement?.required === true;
  // Its button restarts the program: one that opens by itself must not take the Enter of a sentence.
  const isOpen = useOpening(isDialogOpen || required, !required);
  useDialogAnalytics('app-update', isOpen);

  const isInstallingNow = isInstalling(status);
  const isUnderWay = status?.checking || status?.downloading || isInstallingNow;
  const isStuck = status?.supported && !isUnderWay && !status.canInstall;
  const canInstall = status?.canInstall === true;
  return (
    <Dialog
      open={isOpen}
      onOpenChange={(open) => !open && !required && closeDialog()}
      isBlocking={required}
      title={required ? '需要更新后继续使用' : '应用更新'}
      description={describe(status)}
      width={480}
      footer={
        <>
          {isStuck && (required || status.error) && <Button onClick={download}>重试</Button>}
          <Button tone="primary" disabled={!canInstall || isInstallingNow} onClick={install}>
            {installLabel(status)}
          </Button>
        </>
      }
    >
      <AppUpdateStatusCard status={status} />
      <Progress status={status} />
      {status?.releaseNotes && <p className={styles.notes}>{status.releaseNotes}</p>}
      {isStuck && required && <ManualDownload address={status.enforcement?.manualDownloadUrl} />}
      {canInstall && window.quenda?.platform === 'win32' && (
        <p className={`fine muted ${styles.hint}`}>
          Windows 更新将立即退出软件，重新启动和安装可能需要一段时间，请耐心等待。
        </p>
      )}
    </Dialog>
  );
}

function AppUpdateStatusCard({ status }: { readonly status: Status }) {
  const { version, releaseDate, message, error, logPath } = status ?? {};
  return (
    <section className={styles.card} aria-live="polite">
      <header>
        <p className={classes(styles.headline, error && 'is-danger')}>
          {appUpdateStatusText(status)}
        </p>
        {version && <span className="tag tag-accent num">v{version}</span>}
      </header>
      <p className="setting-note">当前版本 {status?.currentVersion ?? '读取中'} · latest 更新源</p>
      {releaseDate && <p className="setting-note">发布于 {releaseDay(releaseDate)}</p>}
      {message && <p className="setting-note">{message}</p>}
      {error && logPath && <p className={classes('setting-note', styles.path)}>日志：{logPath}</p>}
    </section>
  );
}

function Progress({ status }: { readonly status: Status }) {
  const { progress, downloading, downloaded } = status ?? {};
  const percent = Math.min(100, Math.max(0, progress?.percent ?? 0));
  const filled = downloaded ? 100 : percent;
  return (
    <section className={styles.progress}>
      <p>
        {updateProgressLabel(status)}
        <span className="num">{(downloading || downloaded) && `${Math.round(filled)}%`}</span>
      </p>
      <ProgressBar label="更新进度" percent={filled} />
      {downloading && progress && (
        <p className="setting-note num">
          {formatTransferSize(progress.transferred)} / {formatTransferSize(progress.total)}
        </p>
      )}
    </section>
  );
}

/** The way on for whom the updater does not help. */
function ManualDownload({ address }: { readonly address: string | undefined }) {
  if (!address) return null;
  return (
    <p className={`fine muted ${styles.hint}`}>
      也可以自己下载新版本，安装后继续使用：
      <a href={address} target="_blank" rel="noreferrer">
        {address}
      </a>
    </p>
  );
}
