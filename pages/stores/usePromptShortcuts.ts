import { useEffect, useState } from 'react';
import type { PromptShortcut, PromptShortcutPage } from '../../shared/records/feeds';
import { bridge } from '../bridge/bridge';

const none: readonly PromptShortcut[] = [];
let asked: Promise<readonly PromptShortcut[]> | undefined;

/** The ready prompts that stand at one place of the workbench. They are asked for once. */
export function usePromptShortcuts(page: PromptShortcutPage): readonly PromptShortcut[] {
  const [shortcuts, setShortcuts] = useState(none);
  useEffect(() => {
    asked ??= bridge.listPromptShortcuts().catch(() => {
      asked = undefined;
      return none;
    });
    let isWanted = true;
    void asked.then((list) => {
      if (isWanted) setShortcuts(list.filter((shortcut) => shortcut.page === page));
    });
    return () => {
      isWanted = false;
    };
  }, [page]);
  return shortcuts;
}
