import { ChevronDown } from 'lucide-react';
import { projectCapabilities } from '../../cloud/cloudIds';
import { Icon } from '../../kit/Icon';
import { Menu, MenuChoice, MenuItem, MenuSeparator } from '../../kit/Menu';
import {
  buildExpertOptions,
  expertInForce,
  FREE_MODE,
  isLocalExpert,
} from '../../stores/conversationModes';
import { useConversationStore } from '../../stores/conversationStore';
import { useSettingsStore } from '../../stores/settingsStore';
import { useWorkspaceStore } from '../../stores/workspaceStore';
import style from './Composer.module.css';

/** Who answers: one of the experts that the author keeps at hand, or nobody in particular. */
export function ExpertMenu({ projectId }: { readonly projectId: string }) {
  const experts = useConversationStore((store) => store.experts);
  const pinned = useConversationStore(({ pinnedExpertIds }) => pinnedExpertIds);
  const openSkillsPage = useConversationStore((store) => store.openSkillsPage);
  const chosen = useWorkspaceStore(({ conversationMode }) => conversationMode);
  const mode = expertInForce(chosen, experts);
  const setMode = useWorkspaceStore(({ setConversationMode }) => setConversationMode);
  const { localSkills } = projectCapabilities(projectId);
  const options = buildExpertOptions(experts).filter(
    ({ value }) =>
      (localSkills || !isLocalExpert(value)) &&
      (value === FREE_MODE || value === mode || pinned.includes(value)),
  );
  const unknown = isLocalExpert(mode) ? '专家不可用，请重新选择' : '写作专家';
  const current = options.find(({ value }) => value === mode)?.label ?? unknown;
  const manage = () => {
    useSettingsStore.setState({ skillMarketTab: 'my-experts' });
    openSkillsPage();
  };
  return (
    <Menu
      side="top"
      trigger={
        <button type="button" className={`composer-pick ${style.modePick}`} title="选择对话模式">
          <span className="cut">{current}</span>
          <Icon of={ChevronDown} size={12} />
        </button>
      }
    >
      <MenuChoice value={mode} onChange={setMode} options={options} />
      <MenuSeparator />
      <MenuItem onSelect={manage}>管理常驻专家…</MenuItem>
    </Menu>
  );
}
