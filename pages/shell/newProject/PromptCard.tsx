import { ArrowUp, ChevronDown } from 'lucide-react';
import { type KeyboardEvent, useMemo } from 'react';
import { DEFAULT_EXPERT_NAME } from '../../../shared/builtInExperts';
import { caretAtEnd } from '../../kit/caretAtEnd';
import { Icon, Spinner } from '../../kit/Icon';
import { Menu, MenuChoice } from '../../kit/Menu';
import { buildExpertOptions } from '../../stores/conversationModes';
import { useConversationStore } from '../../stores/conversationStore';
import { useSettingsStore } from '../../stores/settingsStore';
import { useWorkspaceStore } from '../../stores/workspaceStore';
import styles from './NewProjectScreen.module.css';

/** The first sentence about a new work, with who shall write on it. */
export function PromptCard({
  text,
  onChange,
  placeholder,
  hint,
  isBusy,
  onSubmit,
}: {
  readonly text: string;
  readonly onChange: (text: string) => void;
  readonly placeholder: string;
  readonly hint: string;
  readonly isBusy: boolean;
  readonly onSubmit: () => void;
}) {
  const sendByKeys = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey)) return;
    event.preventDefault();
    onSubmit();
  };
  const label = isBusy ? '正在创建项目' : '创建项目并开始创作';
  return (
    <form
      className={`composer ${styles.card}`}
      onSubmit={(event) => {
        event.preventDefault();
        onSubmit();
      }}
    >
      <textarea
        className={`composer-field ${styles.prompt}`}
        aria-label="作品想法"
        value={text}
        placeholder={placeholder}
        ref={caretAtEnd}
        // biome-ignore lint/a11y/noAutofocus: the one thing to do on this page.
        autoFocus
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={sendByKeys}
      />
      <div className="composer-bar">
        <ExpertMenu />
        <WritingModelMenu />
        <span className={`grow cut fine ${styles.hint}`}>{hint}</span>
        <button
          type="submit"
          className="composer-send"
          aria-label={label}
          title={label}
          disabled={isBusy || text.trim() === ''}
        >
          {isBusy ? <Spinner size={16} /> : <Icon of={ArrowUp} />}
        </button>
      </div>
    </form>
  );
}

const pick = (label: string) => (
  <button type="button" className="composer-pick">
    <span className="cut">{label}</span>
    <Icon of={ChevronDown} size={12} />
  </button>
);

function ExpertMenu() {
  const experts = useConversationStore((store) => store.experts);
  // With this one the new work begins; the conversation behind this page keeps its own.
  const mode = useWorkspaceStore((workspace) => workspace.lastConversationMode);
  const setMode = (lastConversationMode: string) =>
    useWorkspaceStore.setState({ lastConversationMode });
  const options = useMemo(() => buildExpertOptions(experts), [experts]);
  const chosen = options.find(({ value }) => value === mode);
  return (
    <Menu trigger={pick(chosen?.label ?? DEFAULT_EXPERT_NAME)}>
      <MenuChoice value={mode} onChange={setMode} options={options} />
    </Menu>
  );
}

function WritingModelMenu() {
  const models = useSettingsStore((settings) => settings.writingModelOptions);
  const selected = useSettingsStore((settings) => settings.selectedWritingModel);
  const select = useSettingsStore((settings) => settings.setSelectedWritingModel);
  if (models.length === 0) return null;
  const chosen = models.find(({ alias }) => alias === selected);
  return (
    <Menu trigger={pick(chosen?.name ?? '写作模型')}>
      <MenuChoice
        value={selected}
        onChange={select}
        options={models.map(({ alias, name, priceHint }) => ({
          value: alias,
          label: name,
          end: priceHint || undefined,
        }))}
      />
    </Menu>
  );
}
