import type { AppUpdateStatus } from '../../../shared/records/shell';
import { loadAppConfig } from '../appConfig';
import { openOutside, siteAddress } from '../siteAddress';
import { type PreviewAnswers, refuses } from './contract';

const previewUpdateStatus = (): AppUpdateStatus => ({
  currentVersion: 'browser-preview',
  supported: false,
  checking: false,
  downloading: false,
  installing: false,
  preparingInstall: false,
  updateAvailable: false,
  downloaded: false,
  canInstall: false,
  error: '浏览器预览模式不支持桌面自动更新。',
});

export const shellAnswers = {
  writeClipboardText: refuses('clipboard-api-unavailable'),
  executeAppMenuAction: (action) => {
    if (action === 'reload') location.reload();
    if (action === 'selectAll') getSelection()?.selectAllChildren(document.body);
  },
  openAccountManagement: () => openOutside(siteAddress()),
  openFeedback: async () => openOutside((await loadAppConfig()).feedbackUrl),
  openTutorial: async () => openOutside((await loadAppConfig()).tutorialUrl),
  openSigningClaim: refuses('当前环境不支持打开领取页。'),
  logDevEvent: (input) => {
    console.debug(`[devLog:${input.scope}] ${input.message}`, input);
    return undefined;
  },
  markLatency: (input) => {
    console.debug(`[latency:${input.scope ?? 'app'}] ${input.phase}`, input);
    return undefined;
  },
  awaitDamagedRecords: () => [],
  analyticsTrack: () => ({ queued: false, eventId: '' }),
  setAnalyticsSendInDev: (enabled) => enabled,
  getDataDirectory: refuses('浏览器预览模式无法读取数据目录。'),
  openDataDirectory: refuses('浏览器预览模式无法打开数据目录。'),

  getAppUpdateStatus: previewUpdateStatus,
  checkAppUpdate: previewUpdateStatus,
  downloadAppUpdate: previewUpdateStatus,
  installAppUpdate: previewUpdateStatus,

  getPetPreferences: () => ({ enabled: false }),
  setPetEnabled: (enabled) => ({ enabled }),
  setPetState: (state) => state,
} satisfies PreviewAnswers;
