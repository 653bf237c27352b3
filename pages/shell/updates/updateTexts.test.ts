import { expect, test } from 'vitest';
import type { AppUpdateStatus } from '../../../shared/records/shell';
import { simulatedUpdateStatus } from '../../stores/simulatedUpdate';
import { appUpdateStatusText, formatTransferSize } from './updateTexts';

test.each<[string, Partial<AppUpdateStatus>]>([
  ['下载新版本不在这里', { supported: false, error: '下载新版本不在这里' }],
  ['正在检查新版本', { checking: true, downloading: true }],
  [
    '正在下载更新 · 120%',
    { progress: { percent: 120, transferred: 1, total: 1, bytesPerSecond: 0 } },
  ],
  ['正在重启并安装更新', { downloading: false, installing: true, canInstall: true }],
  ['连接不上', { downloading: false, error: '连接不上' }],
  ['发现新版本 0.5.0，即将自动下载', { downloading: false }],
  ['已是最新版本', { downloading: false, updateAvailable: false }],
])('an author reads %s', (text, part) => {
  expect(appUpdateStatusText({ ...simulatedUpdateStatus('normal'), ...part })).toBe(text);
});

test.each([
  [undefined, ''],
  [0, ''],
  [1_048_576, '1024 KB'],
  [1_048_577, '1.0 MB'],
])('%s bytes', (bytes, text) => {
  expect(formatTransferSize(bytes)).toBe(text);
});
