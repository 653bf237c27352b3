import { useEffect, useRef, useState } from 'react';
import { bridge } from '../../bridge/bridge';
import { useConversationStore } from '../../stores/conversationStore';
import type { ThreadMessage } from '../../stores/messages/threadMessage';
import { noteWarning } from '../../stores/noteWarning';

/** The service books a run shortly after its end. */
const BOOKING_MS = 1500;

/** What the runs of a conversation have cost, by run id. */
export function useRunUsage(messages: readonly ThreadMessage[]): Readonly<Record<string, number>> {
  const [usage, setUsage] = useState<Readonly<Record<string, number>>>({});
  const isGenerating = useConversationStore((store) => store.isGenerating);
  const wasGenerating = useRef(isGenerating);
  const bookedAt = useRef(0);
  const ids = [
    ...new Set(messages.flatMap(({ role, runId }) => (role === 'assistant' && runId) || [])),
  ].join();

  useEffect(() => {
    if (!ids) return;
    let isWanted = true;
    const fetchUsage = async () => {
      try {
        const charged = await bridge.getRunUsage(ids.split(','));
        const isNews = isWanted && Object.keys(charged).length > 0;
        if (isNews) setUsage((known) => ({ ...known, ...charged }));
      } catch (error) {
        noteWarning('run.usage.fetch.failed', error);
      }
    };
    if (wasGenerating.current && !isGenerating) bookedAt.current = Date.now() + BOOKING_MS;
    wasGenerating.current = isGenerating;
    const timer = setTimeout(fetchUsage, Math.max(0, bookedAt.current - Date.now()));
    return () => {
      isWanted = false;
      clearTimeout(timer);
    };
  }, [ids, isGenerating]);
  return usage;
}
