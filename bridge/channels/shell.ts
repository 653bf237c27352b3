import type {
  AnalyticsEventInput,
  AnalyticsFlushResult,
  AnalyticsTrackResult,
} from '../../shared/records/analytics';
import type {
  AppConfig,
  AppearanceMode,
  AppUpdateStatus,
  DesktopUiBootstrapInfo,
  DevLogEntry,
  DevLogInput,
  DevLogStatus,
  LatencyMarkInput,
} from '../../shared/records/shell';
import { pageRequest, push, request } from '../contract';

/** The window, the menu, the clipboard, the log, and the way out to the system browser. */
export const shellChannels = {
  getAppConfig: request<() => AppConfig>('app:config'),
  executeAppMenuAction: pageRequest<(action: string) => void>('app:menuAction'),
  setWindowTitleBarTheme:
    pageRequest<(appearanceMode: AppearanceMode) => void>('window:setTitleBarTheme'),
  writeClipboardText: request<(text: string) => void>('clipboard:writeText'),
  openAccountManagement: request<() => void>('external:account'),
  openSigningClaim: request<() => void>('external:signing-claim'),
  openFeedback: request<() => void>('external:feedback'),
  openTutorial: request<() => void>('external:tutorial'),
  logDevEvent: request<(input: DevLogInput) => DevLogEntry | undefined>('devLog:event'),
  markLatency: request<(input: LatencyMarkInput) => DevLogEntry | undefined>('devLog:latency'),
  getDevLogStatus: request<() => DevLogStatus>('devLog:status'),
  /** Answers once a record was found damaged, with the names of all that the author has not heard of. */
  awaitDamagedRecords: request<() => readonly string[]>('records:damaged'),
};

/** New versions of the workbench. Every answer and every push is the whole status. */
export const updateChannels = {
  getAppUpdateStatus: request<() => AppUpdateStatus>('app:updateStatus'),
  checkAppUpdate: request<() => AppUpdateStatus>('app:checkUpdate'),
  downloadAppUpdate: request<() => AppUpdateStatus>('app:downloadUpdate'),
  installAppUpdate: request<() => AppUpdateStatus>('app:installUpdate'),
  onAppUpdateEvent: push<AppUpdateStatus>('app:updateEvent'),
};

/** What is used, counted for the maker. */
export const analyticsChannels = {
  analyticsTrack: request<(input: AnalyticsEventInput) => AnalyticsTrackResult>('analytics:track'),
  analyticsFlush: request<() => AnalyticsFlushResult>('analytics:flush'),
  /** Lets a build under development send as well; a released one answers false. */
  setAnalyticsSendInDev: request<(enabled: boolean) => boolean>('analytics:setSendInDev'),
};

/** The methods of `inkloomShell`. Its `info` is the answer of the one synchronous call. */
export const desktopUiChannels = {
  ready: request<() => void>('desktop-ui:ready'),
  reload: request<() => void>('desktop-ui:reload'),
  onReloadRequested: push('desktop-ui:request-reload'),
};

/** The page waits for this answer while it loads; null to a page that is not trusted. */
export const bootstrapChannel = 'desktop-ui:bootstrap';
export type BootstrapAnswer = DesktopUiBootstrapInfo | null;
