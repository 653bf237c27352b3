import {
  Ellipsis,
  FileText,
  Folder,
  Globe,
  Maximize2,
  Minimize2,
  PanelRight,
  Pencil,
  Pin,
  PinOff,
  Plus,
  Trash2,
} from 'lucide-react';
import { useEffect } from 'react';
import type { ListedProject } from '../bridge/projectOperations';
import { useCloudErrorStore } from '../cloud/cloudErrorStore';
import { projectCapabilities } from '../cloud/cloudIds';
import { Button, IconButton } from '../kit/Button';
import { classes } from '../kit/classes';
import { wasPointerLast } from '../kit/lastPress';
import { Menu, MenuItem, MenuSeparator } from '../kit/Menu';
import { withShortcutHint } from '../kit/shortcuts';
import { HoverCard } from '../kit/Tooltip';
import { useConversationStore } from '../stores/conversationStore';
import { useSettingsStore } from '../stores/settingsStore';
import { useWorkspaceStore } from '../stores/workspaceStore';
import { SidebarQuickActions } from '../workspace/SidebarQuickActions';
import { DevAnalyticsToggle } from './devAnalytics/DevAnalyticsToggle';
import { focusActiveTab, PanelTabs } from './PanelTabs';
import { WindowsAppMenu } from './WindowsAppMenu';

/** The line above the conversation and the right panel: two cells of the workspace's grid. */
export function WorkspaceHeader() {
  const project = useConversationStore(({ selectedProject }) => selectedProject);
  if (!project) return null;
  return (
    <>
      <ConversationHead project={project} />
      <PanelHead projectId={project.id} />
    </>
  );
}

function ConversationHead({ project }: { readonly project: ListedProject }) {
  const conversation = useConversationStore(({ selectedConversation }) => selectedConversation);
  const toggleRightPanel = useConversationStore((store) => store.toggleRightPanel);
  const isSidebarCollapsed = useSettingsStore((settings) => settings.isLeftSidebarCollapsed);
  const isPanelCollapsed = useSettingsStore((settings) => settings.isRightPanelCollapsed);
  const title = conversation?.title ?? '构思阶段';
  const openPanel = () => {
    toggleRightPanel();
    // The focus would go with the button. After a press by mouse, a blank would take hold of the tab.
    if (!wasPointerLast()) setTimeout(focusActiveTab);
  };
  return (
    <header className={classes('head head-conversation', isSidebarCollapsed && 'is-window-start')}>
      {isSidebarCollapsed && <SidebarQuickActions divided />}
      <h1 className="cut" title={title}>
        {title}
      </h1>
      <ConversationMenu project={project} />
      <span className="grow" />
      <BetaGroup />
      <ProjectPlace project={project} />
      {isPanelCollapsed && (
        <>
          {import.meta.env.DEV && <DevAnalyticsToggle />}
          <IconButton
            icon={PanelRight}
            title={withShortcutHint('展开右侧面板', 'rightPanel')}
            onClick={openPanel}
          />
          <WindowsAppMenu />
        </>
      )}
    </header>
  );
}

function ConversationMenu({ project }: { readonly project: ListedProject }) {
  const conversation = useConversationStore(({ selectedConversation }) => selectedConversation);
  const { toggleConversationPin, renameConversation, deleteConversation } =
    useConversationStore.getState();
  const isPinned = Boolean(conversation?.pinnedAt);
  const withConversation =
    (action: typeof toggleConversationPin | typeof renameConversation) => () =>
      conversation && void action(project, conversation);
  return (
    <Menu trigger={<IconButton icon={Ellipsis} title="对话菜单" disabled={!conversation} />}>
      {projectCapabilities(project.id).pinConversations && (
        <MenuItem icon={isPinned ? PinOff : Pin} onSelect={withConversation(toggleConversationPin)}>
          {isPinned ? '取消置顶对话' : '置顶对话'}
        </MenuItem>
      )}
      <MenuItem icon={Pencil} onSelect={withConversation(renameConversation)}>
        重命名对话
      </MenuItem>
      <MenuSeparator />
      <MenuItem icon={Trash2} isDanger onSelect={withConversation(deleteConversation)}>
        删除对话
      </MenuItem>
    </Menu>
  );
}

function BetaGroup() {
  const label = '加入企业微信内测群';
  return (
    <HoverCard
      className="menu beta-group"
      trigger={
        <button
          type="button"
          className="icon-btn"
          aria-label={label}
          title={label}
          // Pressed before the card is there, it would keep it away.
          onClick={(event) => event.preventDefault()}
        >
          <img className="wecom-logo" src="./wecomlogo.png" alt="" />
        </button>
      }
    >
      <img src="./wecom.jpg" alt="企业微信内测群二维码" width={160} height={160} />
      <p>扫码加入内测群</p>
    </HoverCard>
  );
}

/** Where the work lies: a folder to open, or the cloud and how it is. */
function ProjectPlace({ project }: { readonly project: ListedProject }) {
  const openProjectDirectory = useConversationStore((store) => store.openProjectDirectory);
  const { error, isRefusal } = useCloudErrorStore();
  if (projectCapabilities(project.id).localDirectory) {
    return (
      <Button tone="quiet" isSmall onClick={() => void openProjectDirectory(project)}>
        <Folder className="icon" aria-hidden />
        <span>本地文件夹</span>
      </Button>
    );
  }
  return error ? (
    <span className="head-note" role="status" title={error}>
      {isRefusal ? error : '云端连接异常，正在重试读取'}
    </span>
  ) : (
    <span className="head-note">云端项目</span>
  );
}

/** An open panel always shows something. */
function useDefaultTab(projectId: string): void {
  const hasActiveTab = useWorkspaceStore(
    ({ activeRightPanelTabId, rightPanelTabs }) =>
      activeRightPanelTabId !== null && rightPanelTabs.length > 0,
  );
  const isPanelCollapsed = useSettingsStore((settings) => settings.isRightPanelCollapsed);
  const hasProjectSite = useSettingsStore((settings) => settings.projectSiteEnabled);
  const ensure = useWorkspaceStore((workspace) => workspace.ensureDefaultRightPanelTab);
  // biome-ignore lint/correctness/useExhaustiveDependencies: both change which tabs there are.
  useEffect(ensure, [ensure, projectId, hasProjectSite]);
  useEffect(() => {
    if (!isPanelCollapsed && !hasActiveTab) ensure();
  }, [ensure, isPanelCollapsed, hasActiveTab]);
}

function PanelHead({ projectId }: { readonly projectId: string }) {
  useDefaultTab(projectId);
  const toggleRightPanel = useConversationStore((store) => store.toggleRightPanel);
  const isMaximized = useSettingsStore((settings) => settings.isPreviewMaximized);
  const toggleMaximized = useSettingsStore((settings) => settings.togglePreviewMaximize);
  const { addRightPanelFileTab, addRightPanelBrowserTab } = useWorkspaceStore.getState();
  return (
    <header className="head head-panel">
      <PanelTabs />
      <Menu trigger={<IconButton icon={Plus} title="新建标签页" />}>
        <MenuItem icon={FileText} onSelect={() => addRightPanelFileTab()}>
          文件
        </MenuItem>
        <MenuItem icon={Globe} onSelect={() => addRightPanelBrowserTab()}>
          浏览器
        </MenuItem>
      </Menu>
      <span className="grow" />
      <IconButton
        className="enlarge"
        icon={isMaximized ? Minimize2 : Maximize2}
        title={isMaximized ? '还原预览' : '放大预览'}
        onClick={toggleMaximized}
      />
      {import.meta.env.DEV && <DevAnalyticsToggle />}
      <IconButton
        icon={PanelRight}
        title={withShortcutHint('收起右侧面板', 'rightPanel')}
        onClick={toggleRightPanel}
      />
      <WindowsAppMenu />
    </header>
  );
}
