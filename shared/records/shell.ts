export type AppearanceMode = 'system' | 'light' | 'dark';

/** What a trusted page learns of the shell that holds it. */
export interface DesktopUiBootstrapInfo {
  readonly bridgeVersion: number;
  readonly capabilities: readonly string[];
  readonly shellVersion: string;
}

export type AppConfigValue = string | number | boolean | null;

export interface AppConfig {
  readonly values: Readonly<Record<string, AppConfigValue>>;
  readonly feedbackUrl: string;
  readonly tutorialUrl: string;
}

/** What the maker says of versions that are too old. */
export interface UpdateEnforcement {
  readonly required: boolean;
  readonly minimumSupportedVersion?: string;
  readonly reason?: string;
  readonly manualDownloadUrl?: string;
}

export interface AppUpdateStatus {
  readonly currentVersion: string;
  readonly supported: boolean;
  readonly checking: boolean;
  readonly downloading: boolean;
  readonly installing: boolean;
  readonly preparingInstall: boolean;
  readonly updateAvailable: boolean;
  readonly downloaded: boolean;
  readonly canInstall: boolean;
  readonly logPath?: string;
  readonly error?: string;
  readonly version?: string;
  readonly releaseName?: string;
  readonly releaseDate?: string;
  readonly releaseNotes?: string;
  readonly message?: string;
  /** The installer, once it is there. */
  readonly downloadedFile?: string;
  readonly progress?: {
    readonly percent: number;
    readonly transferred: number;
    readonly total: number;
    readonly bytesPerSecond: number;
  };
  readonly enforcement?: UpdateEnforcement;
}

export type DevLogLevel = 'debug' | 'info' | 'warn' | 'error';

interface DevLogIds {
  readonly projectId?: string;
  readonly conversationId?: string;
  readonly runId?: string;
}

export interface DevLogInput extends DevLogIds {
  readonly scope: string;
  readonly message: string;
  readonly level?: DevLogLevel;
  readonly data?: unknown;
}

export interface LatencyMarkInput extends DevLogIds {
  readonly phase: string;
  readonly scope?: string;
  readonly data?: unknown;
}

export interface DevLogEntry extends DevLogIds {
  readonly id: string;
  readonly type: 'log' | 'latency';
  readonly at: string;
  readonly level: DevLogLevel;
  readonly process: 'main' | 'renderer';
  readonly pid: number;
  readonly sequence: number;
  readonly scope: string;
  readonly message?: string;
  readonly phase?: string;
  readonly sinceStartMs?: number;
  readonly sincePreviousMarkMs?: number;
  readonly data?: unknown;
}

export type DevLogStatus =
  | { readonly enabled: true; readonly path: string }
  | { readonly enabled: false; readonly reason: string };
