import { PROMPT_SHORTCUT_PAGE } from '../../../shared/records/feeds';
import { track } from '../../stores/analytics';
import { takeGuidePrompt } from '../../stores/guidePrompt';
import { usePromptShortcuts } from '../../stores/usePromptShortcuts';
import style from './guide.module.css';

/** Ready prompts above the composer of a conversation. */
export function PromptShortcutsBar() {
  const shortcuts = usePromptShortcuts(PROMPT_SHORTCUT_PAGE.persistent).filter(
    ({ prompt }) => prompt,
  );
  if (shortcuts.length === 0) return null;
  return (
    // biome-ignore lint/a11y/useSemanticElements: these are no fields.
    <div className={style.shortcuts} role="group" aria-label="快捷提示">
      {shortcuts.map(({ id, title, prompt, expertId }) => (
        <button
          key={id}
          type="button"
          title={prompt}
          onClick={() => {
            track('onboarding_shortcut_clicked', {
              shortcutId: id,
              shortcutTitle: title,
              surface: 'conversation',
            });
            takeGuidePrompt(prompt, expertId);
          }}
        >
          {title}
        </button>
      ))}
    </div>
  );
}
