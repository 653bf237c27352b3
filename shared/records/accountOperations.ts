import type {
  AccountUser,
  DesktopAuthState,
  DetectResult,
  DiagnosticReceipt,
  FeatureRelease,
  LoginMethod,
  ProfilePatch,
  UserPreference,
} from './account';
import type { DesktopAiAccess, ModelCatalog } from './aiAccess';
import type { AnalyticsReceipt } from './analytics';
import type { CompanionBootstrap, CompanionReply } from './companion';
import type {
  CreditBalance,
  CreditLedgerEntry,
  CreditLedgerPage,
  CreditRunEntry,
  DailyCheckinClaim,
  DailyCheckinStatus,
  FirstRewardClaim,
  InvitationPromptInput,
  InvitationRedeemResult,
  InvitationStatus,
  RewardTaskList,
} from './credits';
import type { RunMessageSnapshot } from './run';

export interface DesktopCloudProjectList {
  readonly syncEnabled: boolean;
  readonly alreadySynced: boolean;
  readonly projects: readonly {
    readonly id: string;
    readonly name: string;
    readonly syncable: boolean;
  }[];
}

export interface AccountRequestOptions {
  readonly method?: string;
  readonly body?: string;
}

/**
 * What the account client in the main window's pages does for the host, by name. The client alone
 * holds the session: every function that needs the account service is one of these.
 */
export interface AccountOperations {
  submitAnalytics(batch: string): Promise<AnalyticsReceipt>;
  getCompanionBootstrap(): Promise<CompanionBootstrap>;
  sendCompanionMessage(text: string): Promise<CompanionReply>;
  request(path: string, options?: AccountRequestOptions): Promise<unknown>;
  getDesktopAuthState(): Promise<DesktopAuthState>;
  startDesktopAuthLogin(method?: LoginMethod): Promise<DesktopAuthState>;
  signOutDesktopAuth(): Promise<DesktopAuthState>;
  updateDesktopProfile(patch: ProfilePatch): Promise<AccountUser>;
  uploadDesktopAvatar(bytes: Uint8Array<ArrayBuffer>, mimeType: string): Promise<AccountUser>;
  removeDesktopAvatar(): Promise<AccountUser>;
  createDesktopAiAccess(
    runId: string,
    message: RunMessageSnapshot,
    modelAlias?: string,
    writingModelAlias?: string,
    expertId?: string,
    imageModelAlias?: string,
  ): Promise<DesktopAiAccess>;
  getDesktopFeatureUpdates(): Promise<readonly FeatureRelease[]>;
  getDesktopAiChatModels(): Promise<ModelCatalog>;
  getDesktopUserPreference(key: string): Promise<UserPreference>;
  saveDesktopUserPreference(key: string, value: unknown): Promise<UserPreference>;
  runDesktopDetect(text: string): Promise<DetectResult>;
  getDesktopCreditBalance(): Promise<CreditBalance>;
  getDesktopDailyCheckinStatus(): Promise<DailyCheckinStatus>;
  claimDesktopDailyCheckin(): Promise<DailyCheckinClaim>;
  claimDesktopFirstReward(): Promise<FirstRewardClaim>;
  listDesktopCloudProjects(): Promise<DesktopCloudProjectList>;
  confirmDesktopProjectSync(projectIds: readonly string[]): Promise<void>;
  fetchDesktopProjectPackage(projectId: string): Promise<Uint8Array>;
  listDesktopCreditLedger(
    page?: number,
    pageSize?: number,
    filter?: string,
    scope?: string,
  ): Promise<CreditLedgerPage<CreditLedgerEntry>>;
  listDesktopCreditRuns(
    page?: number,
    pageSize?: number,
  ): Promise<CreditLedgerPage<CreditRunEntry>>;
  getDesktopRunUsage(runIds: readonly string[]): Promise<Readonly<Record<string, number>>>;
  getDesktopInvitationStatus(): Promise<InvitationStatus>;
  getDesktopRewardTasks(): Promise<RewardTaskList>;
  redeemDesktopInvitationCode(inviteCode: string): Promise<InvitationRedeemResult>;
  recordDesktopInvitationMessage(): Promise<void>;
  recordDesktopInvitationPrompt(input: InvitationPromptInput): Promise<void>;
  submitDesktopDiagnosticReport(report: string): Promise<DiagnosticReceipt>;
}
