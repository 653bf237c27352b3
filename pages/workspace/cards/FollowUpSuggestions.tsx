import { ArrowRight, TextCursorInput } from 'lucide-react';
import { useEffect, useLayoutEffect, useState } from 'react';
import { oneAnswer } from '../../../shared/oneAnswer';
import { fetchFollowUpSuggestions } from '../../account/followUpSuggestions';
import { IconButton } from '../../kit/Button';
import { Icon } from '../../kit/Icon';
import { useConversationStore } from '../../stores/conversationStore';
import { sendPromptToComposer } from '../../stores/sendPromptToComposer';

/** By run id, for the life of the page; a run without suggestions is not asked about again. */
const cache = new Map<string, readonly string[]>();

/** Two ways to go on, under the last reply. Sending one leaves the author's own draft alone. */
export function FollowUpSuggestions({
  runId,
  prompt,
  answer,
}: {
  readonly runId: string;
  readonly prompt: string;
  readonly answer: string;
}) {
  const isAtRest = useConversationStore((store) => store.isAtRest);
  const handleSubmit = useConversationStore((store) => store.handleSubmit);
  const [suggestions, setSuggestions] = useState(cache.get(runId) ?? []);

  useEffect(() => {
    if (!isAtRest || cache.has(runId)) return;
    let isWanted = true;
    // A reply from the cloud is drawn anew while its suggestions are on their way.
    oneAnswer(`suggestions ${runId}`, () => fetchFollowUpSuggestions({ prompt, answer }))
      .then((texts) => {
        cache.set(runId, texts);
        if (isWanted) setSuggestions(texts);
      })
      // Asked again the next time.
      .catch(() => {});
    return () => {
      isWanted = false;
    };
  }, [runId, prompt, answer, isAtRest]);

  const isShown = isAtRest && suggestions.length > 0;
  useLayoutEffect(() => {
    if (isShown) useConversationStore.getState().keepThreadEndInView();
  }, [isShown]);

  if (!isShown) return null;
  return (
    <section className="follow" aria-label="继续对话建议">
      {suggestions.map((text) => (
        <div className="follow-row" key={text}>
          <button type="button" title="发送" onClick={() => void handleSubmit(undefined, text)}>
            {text}
            <Icon of={ArrowRight} size={14} />
          </button>
          <IconButton
            isSmall
            icon={TextCursorInput}
            title="添加到对话框"
            onClick={() => sendPromptToComposer(text)}
          />
        </div>
      ))}
    </section>
  );
}
