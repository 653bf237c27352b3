import { useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { Button } from '../kit/Button';
import { useConversationStore } from '../stores/conversationStore';
import { useProjectSiteStore } from '../stores/projectSiteStore';
import { useWorkspaceStore } from '../stores/workspaceStore';
import { ProjectFolderPopover } from './ProjectFolderPopover';
import style from './ProjectSitePanel.module.css';
import { DrawerPlaceContext } from './pieces/SiteDrawer';
import { usePanelWidthTier } from './pieces/widthTier';
import { SitePage } from './SitePage';
import { SitePageNav } from './SitePageNav';
import { SitePanelHead } from './SitePanelHead';

const conversations = () => useConversationStore.getState();

/** Keeps what is shown as fresh as the host's records while the panel is open. */
function useFreshSite(projectId: string | null): void {
  const isOutdated = useProjectSiteStore((store) => store.isOutdated);
  // biome-ignore lint/correctness/useExhaustiveDependencies: what changes while it is shown follows.
  useEffect(() => {
    if (projectId) void conversations().openProjectSite(projectId);
  }, [projectId, isOutdated]);

  useEffect(() => {
    const refresh = () => void conversations().refreshProjectSiteOnFocus();
    window.addEventListener('focus', refresh);
    return () => window.removeEventListener('focus', refresh);
  }, []);
}

function PageArea() {
  const hasFacts = useProjectSiteStore(({ facts }) => facts !== null);
  const phase = useProjectSiteStore((store) => store.phase);
  const errorMessage = useProjectSiteStore((store) => store.errorMessage);
  if (hasFacts) return <SitePage />;
  if (phase === 'error') {
    return (
      <div className="empty" role="alert">
        <p>项目总控暂时读不出来</p>
        {errorMessage && <p className={`fine ${style.reason}`}>{errorMessage}</p>}
        <Button isSmall onClick={() => void conversations().refreshProjectSite()}>
          重试
        </Button>
      </div>
    );
  }
  if (phase === 'ready') {
    return (
      <div className="empty">
        <p>这部作品还没有可以显示的统计。</p>
      </div>
    );
  }
  return (
    <div className="site-page">
      <div className={`section ${style.loading}`}>
        <i className="skeleton" />
        <i className="skeleton" />
        <i className="skeleton" />
        <i className="skeleton" />
      </div>
    </div>
  );
}

/** The work at a glance: what the host has read from its documents, page by page. */
export function ProjectSitePanel() {
  const projectId = useWorkspaceStore(({ selectedProjectId }) => selectedProjectId);
  const definition = useProjectSiteStore(({ sceneDefinition }) => sceneDefinition);
  const activePageId = useProjectSiteStore((store) => store.activePageId);
  const isSceneLoaded = useProjectSiteStore(({ loadedBlocks }) => loadedBlocks.scene);
  const hasFacts = useProjectSiteStore(({ facts }) => facts !== null);
  const phase = useProjectSiteStore((store) => store.phase);
  const refreshedAt = useProjectSiteStore((store) => store.refreshedAt);
  const refreshing = useProjectSiteStore(({ domainRefreshing }) => domainRefreshing);
  useFreshSite(projectId);

  const panel = useRef<HTMLElement>(null);
  const { tier } = usePanelWidthTier(panel);
  const body = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: every page begins at its top.
  useLayoutEffect(() => {
    if (body.current) body.current.scrollTop = 0;
  }, [projectId, activePageId]);
  const [folderOpen, setFolderOpen] = useState(false);
  const closeFolder = useCallback(() => setFolderOpen(false), []);
  const isLoading = !hasFacts && (phase === 'idle' || phase === 'skeleton');

  return (
    <section className="site" ref={panel} data-width-tier={tier} aria-label="项目总控">
      <SitePanelHead
        refreshedAt={refreshedAt}
        refreshing={refreshing}
        onRescan={projectId ? () => void conversations().rescanProjectSite() : undefined}
        onToggleFolder={projectId ? () => setFolderOpen(!folderOpen) : undefined}
        folderOpen={folderOpen}
      >
        <SitePageNav
          definition={definition}
          activePageId={activePageId}
          loading={!isSceneLoaded && phase !== 'error'}
          onSelectPage={useProjectSiteStore.getState().setActivePageId}
        />
      </SitePanelHead>
      <div className="site-body" ref={body} aria-busy={Boolean(projectId) && isLoading}>
        <DrawerPlaceContext value={panel}>
          {projectId ? (
            <PageArea />
          ) : (
            <div className="empty">
              <p>还没有选中项目</p>
              <Button isSmall onClick={conversations().openProjectFromFolderDialog}>
                打开本地文件夹
              </Button>
            </div>
          )}
        </DrawerPlaceContext>
      </div>
      {projectId && (
        <ProjectFolderPopover open={folderOpen} projectId={projectId} onClose={closeFolder} />
      )}
    </section>
  );
}
