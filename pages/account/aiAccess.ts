import { isRecord, listOf, textOf } from '../../shared/jsonValues';
import { toModelCatalog } from '../../shared/modelCatalog';
import type { AccountOperations } from '../../shared/records/accountOperations';
import type { DesktopAiAccess } from '../../shared/records/aiAccess';
import { accountRequest, currentSession, requireSessionToken } from './session';
import { sessionRequest, withJson } from './sessionRequest';

export const aiOperations = {
  async createDesktopAiAccess(runId, message, model, writingModel, expert, imageModel) {
    const token = await requireSessionToken();
    const body = {
      runId,
      modelAlias: textOf(model),
      writingModelAlias: textOf(writingModel),
      expertId: textOf(expert),
      imageModelAlias: textOf(imageModel),
      ...message,
    };
    const access = await accountRequest<Partial<DesktopAiAccess>>('/api/ai/runs', {
      ...withJson('POST', body),
      token,
    });
    if (currentSession().token !== token) throw new Error('登录状态已变化，请重新发送任务');
    if (access.authMode !== 'run-token' || access.runId !== runId || !access.token) {
      throw new Error('服务端尚未支持任务授权，请先升级服务端');
    }
    return access as DesktopAiAccess;
  },

  getDesktopAiChatModels: async () => toModelCatalog(await sessionRequest('/api/ai/models')),

  async getDesktopRunUsage(runIds) {
    if (runIds.length === 0) return {};
    const query = new URLSearchParams({ runIds: runIds.join(',') });
    const { usage } = await sessionRequest<{ readonly usage?: unknown }>(
      `/api/ai/runs/usage?${query}`,
    );
    const charges = listOf(usage)
      .filter(isRecord)
      .map(({ runId, chargedPoints }) => [runId, Number(chargedPoints)] as const)
      .filter(([runId, points]) => typeof runId === 'string' && Number.isFinite(points));
    return Object.fromEntries(charges);
  },
} satisfies Partial<AccountOperations>;
