import { useEffect, useState } from 'react';
import { PROMPT_SHORTCUT_PAGE, type PromptShortcut } from '../../../shared/records/feeds';
import { bridge } from '../../bridge/bridge';

const none: readonly PromptShortcut[] = [];
let asked: Promise<readonly PromptShortcut[]> | undefined;

/** Ready comments on a passage, such as 再短一半. They are asked for once. */
export function useEditorShortcuts(): readonly PromptShortcut[] {
  const [shortcuts, setShortcuts] = useState(none);
  useEffect(() => {
    asked ??= bridge.listPromptShortcuts().catch(() => {
      asked = undefined;
      return none;
    });
    let isWanted = true;
    void asked.then((list) => {
      if (isWanted) setShortcuts(list.filter(({ page }) => page === PROMPT_SHORTCUT_PAGE.editor));
    });
    return () => {
      isWanted = false;
    };
  }, []);
  return shortcuts;
}
