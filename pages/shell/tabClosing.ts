import { saveDraft } from '../stores/documents/saveDraft';
import { collectTyping } from '../stores/documents/typing';
import { errorText } from '../stores/errorText';
import { isProjectSite, type RightPanelTab } from '../stores/rightPanelTabs';
import { useSettingsStore } from '../stores/settingsStore';
import { toast } from '../stores/toastStore';
import { useWorkspaceStore } from '../stores/workspaceStore';

/** Whether nothing would be lost with the tab: what the author typed is written first. */
async function canClose(tab: RightPanelTab): Promise<boolean> {
  const { selectedProjectId } = useWorkspaceStore.getState();
  if (tab.kind !== 'files' || !selectedProjectId) return true;
  try {
    await saveDraft(selectedProjectId, tab);
    return true;
  } catch (error) {
    toast.error(`「${tab.title}」没有保存，标签页已保留：${errorText(error)}`);
    return false;
  }
}

const closableTabs = () => {
  collectTyping();
  return useWorkspaceStore.getState().rightPanelTabs.filter((tab) => !isProjectSite(tab));
};

const collapsePanel = () => useSettingsStore.getState().setRightPanelCollapsed(true);

/** With its last tab the panel goes too, and first, so that no other page flashes up in it. */
export async function closeTab(id: string): Promise<void> {
  const tab = closableTabs().find((candidate) => candidate.id === id);
  if (!tab || !(await canClose(tab))) return;
  if (closableTabs().length === 1) collapsePanel();
  useWorkspaceStore.getState().closeRightPanelTab(id);
}

async function closeTabs(tabs: readonly RightPanelTab[]): Promise<void> {
  const mayClose = await Promise.all(tabs.map(canClose));
  for (const [index, { id }] of tabs.entries()) {
    if (mayClose[index]) useWorkspaceStore.getState().closeRightPanelTab(id);
  }
}

export async function closeOtherTabs(id: string): Promise<void> {
  await closeTabs(closableTabs().filter((tab) => tab.id !== id));
  useWorkspaceStore.getState().setActiveRightPanelTab(id);
}

export async function closeAllTabs(): Promise<void> {
  await closeTabs(closableTabs());
  if (closableTabs().length === 0) collapsePanel();
}
