import { isCloudId } from '../../shared/isCloudId';
import { oneAnswer } from '../../shared/oneAnswer';
import type { RecountScope } from '../../shared/records/facts';
import { bridge } from '../bridge/bridge';
import type { ConversationStoreAccess, SharedActions } from './conversationState';
import { errorText } from './errorText';
import { noteWarning } from './noteWarning';
import { useProjectSiteStore } from './projectSiteStore';
import { PROJECT_SITE_TAB_ID } from './rightPanelTabs';
import { isStale } from './staleness';
import { toast } from './toastStore';
import { useWorkspaceStore } from './workspaceStore';

/** What keeps the overview of the selected work up to date. */
export interface ProjectSiteActions extends Pick<SharedActions, 'refreshProjectSiteAfterRun'> {
  openProjectSite(projectId: string): Promise<void>;
  refreshProjectSite(scope?: RecountScope): Promise<void>;
  /** Reads the archive anew from the documents. */
  rescanProjectSite(): Promise<void>;
  refreshProjectSiteOnFocus(): Promise<void>;
}

const isOverviewVisible = () => {
  const { activePage, activeRightPanelTabId } = useWorkspaceStore.getState();
  return activePage === 'workspace' && activeRightPanelTabId === PROJECT_SITE_TAB_ID;
};

export function projectSiteActions({ get }: ConversationStoreAccess): ProjectSiteActions {
  const site = () => useProjectSiteStore.getState();
  const refreshedAt = new Map<string, number>();

  const isShortDrama = () => get().selectedProject?.scene === 'short-drama';

  /** A count that fails leaves the old one in view. Whoever pressed a button for it hears why. */
  const attempt = async (
    failure: string,
    projectId: string,
    action: () => Promise<unknown>,
    tell: (reason: string) => void = () => {},
  ) => {
    try {
      await action();
      refreshedAt.set(projectId, Date.now());
    } catch (error) {
      noteWarning(failure, error, { projectId });
      tell(errorText(error, '没有成功，请稍后重试。'));
    }
  };

  /** What was counted last stands at once; what has changed since then follows. */
  const load = async (projectId: string) => {
    const isShown = () => site().projectId === projectId;
    const isNew = !isShown();
    const isNeeded = isNew || site().isOutdated;
    const beganAt = Date.now();
    await site().loadProjectSite(projectId);
    if (!isNeeded || !isShown()) return;
    if (isCloudId(projectId)) {
      if (!isNew) await refreshProjectSite();
      return;
    }
    useProjectSiteStore.setState({ isOutdated: false });
    // Its author may have brought it along from elsewhere, or have written without the agent.
    const followDocuments = isShortDrama()
      ? bridge.rescanProjectDomain
      : bridge.refreshProjectDomain;
    await followDocuments(projectId).catch((error) =>
      noteWarning('projectSite.domain.rescan.failed', error, { projectId }),
    );
    // A work that was never counted has been by now.
    const isFresh = Date.parse(site().refreshedAt ?? '') >= beganAt;
    if (isShown() && !isFresh) await refreshProjectSite();
  };

  /** What has changed while it was counted may be missing in the count. */
  const follow = async (projectId: string) => {
    await load(projectId);
    const { projectId: shown, isOutdated } = site();
    if (shown === projectId && isOutdated && isOverviewVisible()) await follow(projectId);
  };

  const refreshProjectSite: ProjectSiteActions['refreshProjectSite'] = async (scope) => {
    const { projectId, reloadProjectSite, recountProjectSite } = site();
    if (projectId === null) return;
    useProjectSiteStore.setState({ isOutdated: false });
    await attempt('projectSite.refresh.failed', projectId, () =>
      isCloudId(projectId) ? reloadProjectSite() : recountProjectSite(scope),
    );
  };

  return {
    refreshProjectSite,

    openProjectSite: (projectId) => oneAnswer(`overview ${projectId}`, () => follow(projectId)),

    async rescanProjectSite() {
      const { projectId, reloadProjectSite, recountProjectSite } = site();
      if (projectId === null) return;
      if (isCloudId(projectId)) {
        await reloadProjectSite();
        return;
      }
      const rescan = async () => {
        await bridge.rescanProjectDomain(projectId);
        await recountProjectSite();
      };
      await attempt('projectSite.rescan.failed', projectId, rescan, toast.error);
    },

    async refreshProjectSiteOnFocus() {
      const { projectId, phase } = site();
      const isDue = projectId && isStale(refreshedAt.get(projectId) ?? null, Date.now());
      if (isOverviewVisible() && phase === 'ready' && isDue) await refreshProjectSite();
    },

    async refreshProjectSiteAfterRun(projectId, hasChanges) {
      if (site().projectId !== projectId) return;
      if (isOverviewVisible()) await refreshProjectSite(hasChanges ? 'full' : 'incremental');
      else site().noteChange(projectId);
    },
  };
}
