import { isCloudId } from '../../shared/isCloudId';
import type { DesktopAuthState, LoginMethod } from '../../shared/records/account';
import { cloudRunCharges } from '../cloud/cloudRunState';
import { operations } from './operations';
import { bridgeFor, pageAccountClient } from './targets';

/** The host knows no WeChat sign-in: it would take it for one by phone. */
async function startDesktopAuthLogin(method: LoginMethod = 'phone'): Promise<DesktopAuthState> {
  if (method !== 'wechat') return operations.startDesktopAuthLogin(method);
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
