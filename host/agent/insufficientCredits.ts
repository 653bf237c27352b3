import { messageOf } from '../../shared/messageOf';
import { withoutFileNames } from '../../shared/runFailure';

/** Whether a failure says that the account's credit is used up. */
export function isInsufficientCreditsMessage(value: unknown): boolean {
  const text = withoutFileNames(messageOf(value)).toLowerCase();
  return text.includes('insufficient_credits') || text.includes('算力不足') || /\b402\b/.test(text);
}
