import type { AppUpdateStatus } from '../../../shared/records/shell';

type Status = AppUpdateStatus | null | undefined;

const KB = 1024;
const MB = KB * KB;

export function formatTransferSize(bytes: number | undefined): string {
  if (!bytes || bytes <= 0) return '';
  return bytes > MB ? `${(bytes / MB).toFixed(1)} MB` : `${Math.round(bytes / KB)} KB`;
}

/** Where the update stands, in one line. */
export function appUpdateStatusText(status: Status): string {
  if (!status) return '正在读取更新状态';
  const { progress, version = '', error } = status;
  if (!status.supported) return error || '当前环境不支持自动更新';
  if (status.checking) return '正在检查新版本';
  if (status.downloading) {
    return `正在下载更新${progress ? ` · ${Math.round(progress.percent)}%` : ''}`;
  }
  if (status.installing) return '正在重启并安装更新';
  if (status.preparingInstall) return '更新已下载，正在准备安装';
  // What failed does not go on by itself: that says more than what is there already.
  if (error) return error;
  if (status.canInstall) return `版本 ${version} 已下载，可立即重启更新`;
  if (status.updateAvailable) return `发现新版本 ${version}，即将自动下载`;
  return '已是最新版本';
}

export function updateProgressLabel(status: Status): string {
  if (status?.installing) return '正在重启安装';
  if (status?.preparingInstall) return '正在准备安装';
  if (status?.downloading) return '下载进度';
  if (status?.canInstall) return '等待退出安装';
  return status?.updateAvailable ? '准备下载' : '等待检查';
}

export const releaseDay = (date: string): string => new Date(date).toLocaleDateString('zh-CN');

export const isInstalling = (status: Status): boolean =>
  Boolean(status?.installing || status?.preparingInstall);

/** The label of the button that installs the update. */
export function installLabel(status: Status): string {
  if (status?.installing) return '正在重启';
  return status?.preparingInstall ? '准备中' : '立即重启更新';
}
