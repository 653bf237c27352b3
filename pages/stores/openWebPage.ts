import { useSettingsStore } from './settingsStore';
import { useWorkspaceStore } from './workspaceStore';

/** Shows a web page beside the conversation, in a tab of its own. */
export function openWebPage(url: string, title: string): void {
  useWorkspaceStore.getState().addRightPanelBrowserTab(url, title);
  useSettingsStore.getState().setRightPanelCollapsed(false);
}
