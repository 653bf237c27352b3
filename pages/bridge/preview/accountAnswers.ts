import { type PreviewAnswers, refuses } from './contract';

export const accountAnswers = {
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
} satisfies PreviewAnswers;
