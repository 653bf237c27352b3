import type { AppUpdateStatus } from '../../shared/records/shell';

const SIZE = 100 * 1024 * 1024;

/** An update for the eyes of developers: `normal`, `required`, `required-ready`, `required-error`. */
export function simulatedUpdateStatus(mode: string): AppUpdateStatus {
  const required = mode !== 'normal';
  const ready = mode === 'required-ready';
  const failed = mode === 'required-error';
  return {
    currentVersion: '0.1.0',
    supported: true,
    checking: false,
    downloading: !ready && !failed,
    installing: false,
    preparingInstall: false,
    updateAvailable: true,
    downloaded: ready,
    canInstall: ready,
    version: '0.5.0',
    releaseName: '开发环境 UI 模拟',
    releaseNotes: '这是开发环境的更新 UI 模拟，不会下载或安装真实更新包。',
    progress: ready
      ? { percent: 100, transferred: SIZE, total: SIZE, bytesPerSecond: 0 }
      : {
          percent: failed ? 38 : 45,
          transferred: 0.45 * SIZE,
          total: SIZE,
          bytesPerSecond: 2 * 1024 * 1024,
        },
    error: failed ? '模拟下载失败：网络连接超时。' : undefined,
    enforcement: {
      required,
      ...(required && {
        minimumSupportedVersion: '0.5.0',
        reason: '当前版本过旧，请更新后继续使用。',
      }),
    },
  };
}
