import { isCloudId } from '../../shared/isCloudId';
import type { DesktopAuthState, LoginMethod } from '../../shared/records/account';
import { cloudRunCharges } from '../cloud/cloudRunState';
import { operations, refuses, subscriptions } from './operations';
import { bridgeFor, pageAccountClient } from './targets';

const client = operations({
  getDesktopAuthState: () => ({ status: 'signed-out' }),
  startDesktopAuthLogin: () => ({
    status: 'error',
    error: '浏览器预览模式不支持桌面账号登录。',
  }),
  signOutDesktopAuth: () => ({ status: 'signed-out' }),
  updateDesktopProfile: refuses('浏览器预览模式不支持修改个人资料。'),
  uploadDesktopAvatar: refuses('浏览器预览模式不支持上传头像。'),
  removeDesktopAvatar: refuses('浏览器预览模式不支持移除头像。'),
  getCreditBalance: refuses('浏览器预览模式无法读取账号算力。'),
  listCreditLedger: refuses('浏览器预览模式无法读取算力明细。'),
  listCreditRuns: refuses('浏览器预览模式无法读取 Run 算力明细。'),
  runDetect: refuses('浏览器预览模式无法检测文本。'),
  getDailyCheckinStatus: refuses('浏览器预览模式无法读取签到状态。'),
  claimDailyCheckin: refuses('浏览器预览模式不支持签到。'),
  claimFirstReward: refuses('当前环境不支持领取登录奖励。'),
  getInvitationStatus: refuses('浏览器预览模式无法读取邀请信息。'),
  getRewardTasks: refuses('浏览器预览模式无法读取任务信息。'),
  redeemInvitationCode: refuses('浏览器预览模式不支持邀请码。'),
  recordInvitationMessage: refuses('浏览器预览模式不支持邀请码。'),
  recordInvitationPrompt: refuses('浏览器预览模式不支持邀请弹窗。'),
  getUserPreference: (key) => ({ key, value: null, updatedAt: null }),
  saveUserPreference: (key, value) => ({ key, value, updatedAt: new Date().toISOString() }),
});

/** The host knows no WeChat sign-in: it would take it for one by phone. */
async function startDesktopAuthLogin(method: LoginMethod = 'phone'): Promise<DesktopAuthState> {
  if (method !== 'wechat') return client.startDesktopAuthLogin(method);
  const answer = pageAccountClient()?.startDesktopAuthLogin('wechat');
  return answer ?? { status: 'error', error: '当前客户端不支持微信登录，请更新客户端。' };
}

/** What runs have cost, by run id. Those in the cloud are known from their projects. */
async function getRunUsage(runIds: readonly string[]): Promise<Readonly<Record<string, number>>> {
  const local = runIds.filter((id) => !isCloudId(id));
  const charged = local.length > 0 ? await bridgeFor()?.getRunUsage?.(local) : undefined;
  return { ...charged, ...cloudRunCharges(runIds) };
}

export const accountOperations = {
  ...client,
  ...subscriptions('onDesktopAuthStateChange'),
  startDesktopAuthLogin,
  getRunUsage,
  /** The models on offer; null when they cannot be had. */
  getAiChatModels: async () => {
    try {
      return (await bridgeFor()?.getAiChatModels?.()) ?? null;
    } catch {
      return null;
    }
  },
  getFeatureUpdates: async () => (await bridgeFor()?.getFeatureUpdates?.()) ?? [],
};
