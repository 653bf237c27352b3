import { useEffect, useState } from 'react';
import { oneAnswer } from '../../shared/oneAnswer';
import type { PromptShortcut, PromptShortcutPage } from '../../shared/records/feeds';
import { bridge } from '../bridge/bridge';
import { onWindowReturn } from './staleness';

const ASKS_AGAIN_AFTER_MS = 30_000;

const none: readonly PromptShortcut[] = [];
let found = none;

async function ask(): Promise<void> {
  found = await bridge.listPromptShortcuts().catch(() => none);
}

/** The ready prompts that stand at one place of the workbench. They are asked for until there are any. */
export function usePromptShortcuts(page: PromptShortcutPage): readonly PromptShortcut[] {
  const [shortcuts, setShortcuts] = useState(none);
  useEffect(() => {
    let isWanted = true;
    const show = async () => {
      // An empty list mostly means that nobody has answered.
      if (found.length === 0) await oneAnswer(ask, ask);
      if (isWanted) setShortcuts(found.filter((shortcut) => shortcut.page === page));
    };
    void show();
    const stop = onWindowReturn(() => found.length === 0 && void show(), ASKS_AGAIN_AFTER_MS);
    return () => {
      isWanted = false;
      stop();
    };
  }, [page]);
  return shortcuts;
}
