import { ChevronDown } from 'lucide-react';
import { type KeyboardEvent, useEffect, useState } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { Icon } from '../../kit/Icon';
import { Menu, MenuChoice, MenuLabel } from '../../kit/Menu';
import { useConversationStore } from '../../stores/conversationStore';
import {
  modelOptionsIncluding,
  type SettingsStore,
  useSettingsStore,
} from '../../stores/settingsStore';
import style from './Composer.module.css';
import { ModelIntro } from './ModelIntro';

/** Each role has a model of its own. */
const ROLES = [
  {
    role: 'chat',
    label: '主 Agent',
    options: 'modelOptions',
    selected: 'selectedModel',
    select: 'setSelectedModel',
  },
  {
    role: 'writing',
    label: '写作场景',
    options: 'writingModelOptions',
    selected: 'selectedWritingModel',
    select: 'setSelectedWritingModel',
  },
  {
    role: 'image',
    label: '图像模型',
    options: 'imageModelOptions',
    selected: 'selectedImageModel',
    select: 'setSelectedImageModel',
  },
  {
    role: 'video',
    label: '视频模型',
    options: 'videoModelOptions',
    selected: 'selectedVideoModel',
    select: 'setSelectedVideoModel',
  },
] as const;

/** Only the agent itself always has a choice. */
const offeredRoles = (settings: SettingsStore) =>
  ROLES.filter(({ role, options }) => role === 'chat' || settings[options].length > 0);

export function ModelMenu() {
  const isGenerating = useConversationStore((store) => store.isGenerating);
  const isCatalogAvailable = useSettingsStore((store) => store.isChatModelCatalogAvailable);
  const refreshChatModels = useSettingsStore((store) => store.refreshChatModels);
  const [tab, setTab] = useState<(typeof ROLES)[number]['role']>('writing');
  const roles = useSettingsStore(useShallow(offeredRoles));
  const active =
    roles.find(({ role }) => role === tab) ??
    roles.find(({ role }) => role === 'writing') ??
    ROLES[0];
  const { role } = active;
  const options = useSettingsStore((store) => store[active.options]);
  const selected = useSettingsStore((store) => store[active.selected]);
  const select = useSettingsStore((store) => store[active.select]);
  const models = role === 'chat' ? modelOptionsIncluding(selected) : options;
  useEffect(() => {
    refreshChatModels().catch(() => {});
  }, [refreshChatModels]);
  // The roles stand above the items, where the keys of a menu do not go.
  const turn = ({ key, currentTarget: menu }: KeyboardEvent<HTMLElement>) => {
    const step = { ArrowLeft: -1, ArrowRight: 1 }[key];
    const next = step && roles[(roles.indexOf(active) + step + roles.length) % roles.length];
    if (!next || next === active) return;
    setTab(next.role);
    // The item that had the focus may be gone by then.
    requestAnimationFrame(() => menu.focus());
  };
  const name = models.find(({ alias }) => alias === selected)?.name ?? selected;
  return (
    <Menu
      side="top"
      align="end"
      onKeyDown={turn}
      trigger={
        <button type="button" className="composer-pick" title="选择模型" disabled={isGenerating}>
          <span className={`cut ${style.modelName}`}>{name || '默认模型'}</span>
          <Icon of={ChevronDown} size={12} />
        </button>
      }
    >
      {roles.length > 1 && (
        <div className={`segmented ${style.menuRoles}`} role="tablist">
          {roles.map((choice) => (
            <button
              type="button"
              role="tab"
              key={choice.role}
              aria-selected={choice === active}
              onClick={() => setTab(choice.role)}
            >
              {choice.label}
            </button>
          ))}
        </div>
      )}
      {role === 'chat' && !isCatalogAvailable && (
        <MenuLabel>模型清单暂时不可用，使用默认模型</MenuLabel>
      )}
      <MenuChoice
        value={selected}
        onChange={select}
        options={models.map((model) => ({
          value: model.alias,
          label: <span className="cut">{model.name}</span>,
          ...(model.priceHint && { end: model.priceHint }),
          ...(role === 'writing' && model.introMarkdown && { card: <ModelIntro model={model} /> }),
        }))}
      />
    </Menu>
  );
}
