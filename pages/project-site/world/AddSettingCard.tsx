import { classes } from '../../kit/classes';
import { sendPromptToComposer } from '../../stores/sendPromptToComposer';
import style from './AddSettingCard.module.css';

/** Begins the sentence by which an author adds a setting. */
export function AddSettingCard({ title }: { readonly title: string }) {
  return (
    <section className="section">
      <button
        type="button"
        className={classes('card', style.card)}
        onClick={() => sendPromptToComposer('加一条设定：')}
      >
        <b>{title}</b>
        <span>在左侧对话栏说「加一条设定：…」，AI 会先给构思，你确认后才进正典。</span>
      </button>
    </section>
  );
}
