import type { SkillCreationResult } from '../../../shared/records/run';
import { useConversationStore } from '../../stores/conversationStore';

/** A draft that the agent works on, or has written anew since, is no longer the one to install. */
const useIsExpired = ({ draftId, token }: SkillCreationResult): boolean =>
  useConversationStore(({ isGenerating, renderedMessages }) => {
    if (isGenerating) return true;
    const newest = renderedMessages.findLast(({ skillCreation }) => skillCreation)?.skillCreation;
    return newest?.draftId === draftId && newest.token !== token;
  });

/** What came of a skill that the agent was asked to write. */
export function SkillCreationResultCard({ result }: { readonly result: SkillCreationResult }) {
  if (useIsExpired(result)) {
    return <p className="muted">这份技能草稿正在修订或已有更新，请查看最新一轮结果。</p>;
  }
  return result.error ? <p role="alert">{result.error}</p> : null;
}
