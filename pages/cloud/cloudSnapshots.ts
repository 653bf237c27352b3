import { oneAnswer } from '../../shared/oneAnswer';
import { cloudId, parseCloudId } from './cloudIds';
import type { CloudProjectSnapshot } from './cloudRecords';
import { cloudRequest, requireCloudOwner } from './cloudRequests';
import { recordCloudRunCharges } from './cloudRunState';
import { isAnswerLost, pendingKey, settleLostAnswer } from './pendingSubmission';

/** The service's own id for what a cloud id names, and whose it is. */
export async function resolveCloudId(id: string) {
  const parsed = parseCloudId(id);
  if (parsed.owner !== (await requireCloudOwner())) {
    throw new Error('云项目属于其他账号，请重新选择项目');
  }
  return parsed;
}

export const projectPath = (id: string): string =>
  `/api/writing/projects/${encodeURIComponent(id)}`;

async function ask(
  owner: string,
  projectId: string,
  conversationId?: string,
): Promise<CloudProjectSnapshot> {
  const query = conversationId ? `?${new URLSearchParams({ conversation: conversationId })}` : '';
  const lostKey = conversationId && pendingKey(owner, projectId, conversationId);
  const wasLost = lostKey !== undefined && lostKey !== '' && isAnswerLost(lostKey);
  const snapshot = await cloudRequest<CloudProjectSnapshot>(projectPath(projectId) + query);
  recordCloudRunCharges(owner, snapshot.usage ?? []);
  if (wasLost) settleLostAnswer(lostKey, snapshot);
  return snapshot;
}

/** How a project stands now. Whoever asks at the same time shares one question; nothing is kept. */
export async function readSnapshot(
  projectId: string,
  conversationId?: string,
): Promise<CloudProjectSnapshot> {
  const { owner, id } = await resolveCloudId(projectId);
  const conversation = conversationId ? (await resolveCloudId(conversationId)).id : undefined;
  const thing = `${cloudId(owner, id)}:${conversation ?? ''}`;
  return oneAnswer(thing, () => ask(owner, id, conversation));
}
