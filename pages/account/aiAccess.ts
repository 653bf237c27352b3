import { isRecord, listOf, textOf } from '../../shared/jsonValues';
import type { AccountOperations } from '../../shared/records/accountOperations';
import type { DesktopAiAccess } from '../../shared/records/aiAccess';
import { toModelCatalog } from './modelCatalog';
import { accountRequest, currentSession, requireSessionToken } from './session';
import { sessionRequest, withJson } from './sessionRequest';

type AiOperations = Pick<
  AccountOperations,
  'createDesktopAiAccess' | 'getDesktopAiChatModels' | 'getDesktopRunUsage'
>;

export const aiOperations: AiOperations = {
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
};

/** At most two things that the author may want to ask next. */
export async function fetchFollowUpSuggestions(
  prompt: string,
  answer: string,
): Promise<readonly string[]> {
  const body = { prompt: prompt.slice(0, 2000), answer: answer.slice(0, 6000) };
  const { suggestions } = await sessionRequest<{ readonly suggestions?: unknown }>(
    '/api/ai/runs/suggestions',
    withJson('POST', body),
  );
  return listOf(suggestions)
    .filter((text) => typeof text === 'string')
    .filter((text) => text.trim())
    .slice(0, 2);
}
