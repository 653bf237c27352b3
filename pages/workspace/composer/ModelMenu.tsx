import { ChevronDown } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { ChatModel } from '../../../shared/records/aiAccess';
import { Icon } from '../../kit/Icon';
import { Menu, MenuChoice, MenuLabel } from '../../kit/Menu';
import { useConversationStore } from '../../stores/conversationStore';
import { modelOptionsIncluding, useSettingsStore } from '../../stores/settingsStore';
import style from './Composer.module.css';
import { ModelIntro } from './ModelIntro';

type Role = 'chat' | 'writing' | 'image' | 'video';

interface RoleChoice {
  readonly role: Role;
  readonly label: string;
  readonly models: readonly ChatModel[];
  readonly selected: string;
  readonly select: (alias: string) => void;
}

/** Each role has a model of its own; only the agent itself always has a choice. */
function useModelRoles(): readonly RoleChoice[] {
  const settings = useSettingsStore();
  const roles: readonly RoleChoice[] = [
    {
      role: 'chat',
      label: '主 Agent',
      models: modelOptionsIncluding(settings.selectedModel),
      selected: settings.selectedModel,
      select: settings.setSelectedModel,
    },
    {
      role: 'writing',
      label: '写作场景',
      models: settings.writingModelOptions,
      selected: settings.selectedWritingModel,
      select: settings.setSelectedWritingModel,
    },
    {
      role: 'image',
      label: '图像模型',
      models: settings.imageModelOptions,
      selected: settings.selectedImageModel,
      select: settings.setSelectedImageModel,
    },
    {
      role: 'video',
      label: '视频模型',
      models: settings.videoModelOptions,
      selected: settings.selectedVideoModel,
      select: settings.setSelectedVideoModel,
    },
  ];
  return roles.filter(({ role, models }) => role === 'chat' || models.length > 0);
}

export function ModelMenu() {
  const isGenerating = useConversationStore((store) => store.isGenerating);
  const isCatalogAvailable = useSettingsStore((store) => store.isChatModelCatalogAvailable);
  const refreshChatModels = useSettingsStore((store) => store.refreshChatModels);
  const [tab, setTab] = useState<Role>('writing');
  const roles = useModelRoles();
  const active =
    roles.find(({ role }) => role === tab) ??
    roles.find(({ role }) => role === 'writing') ??
    roles[0];
  useEffect(() => {
    refreshChatModels().catch(() => {});
  }, [refreshChatModels]);
  if (!active) return null;
  const { role, models, selected, select } = active;
  const name = models.find(({ alias }) => alias === selected)?.name ?? selected;
  return (
    <Menu
      side="top"
      align="end"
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
