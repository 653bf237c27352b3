import { Suspense, useEffect, useState } from 'react';
import { useConversationStore } from '../stores/conversationStore';
import { PreparationDialog } from './laterParts';

/** Most of the time the agent program is there at once, and nobody needs to hear of it. */
const PATIENCE_MS = 1000;

/** Covers the workspace while the agent program is being made ready. */
export function RuntimePreparation() {
  const isPreparing = useConversationStore(({ runtimeStatus }) => runtimeStatus === null);
  const [isLong, setIsLong] = useState(false);
  useEffect(() => {
    setIsLong(false);
    if (!isPreparing) return;
    const timer = setTimeout(() => setIsLong(true), PATIENCE_MS);
    return () => clearTimeout(timer);
  }, [isPreparing]);
  if (!isPreparing || !isLong) return null;
  return (
    <Suspense>
      <PreparationDialog />
    </Suspense>
  );
}
