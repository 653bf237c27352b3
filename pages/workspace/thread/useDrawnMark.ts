import { useEffect } from 'react';

/** Notes the frame in which a thread stands, for whoever measures how long the author waits. */
export function useDrawnMark(threadKey: string, isDrawn: boolean): void {
  useEffect(() => {
    if (!isDrawn) return;
    const frame = requestAnimationFrame(() =>
      // By then the frame has been painted.
      setTimeout(() => performance.mark('thread-drawn', { detail: threadKey })),
    );
    return () => cancelAnimationFrame(frame);
  }, [threadKey, isDrawn]);
}
