import { type ReactNode, Suspense } from 'react';
import { FilesView } from '../files/FilesView';
import { PanelSkeleton } from '../files/PanelSkeleton';
import { ReviewChangesView } from '../files/review/ReviewChangesView';
import { classes } from '../kit/classes';
import { laterPart } from '../kit/laterPart';
import { Net } from '../kit/Net';
import { useConversationStore } from '../stores/conversationStore';
import { openProjectFile } from '../stores/openProjectFile';
import { useWorkspaceStore } from '../stores/workspaceStore';
import style from './RightPanel.module.css';

const BrowserTab = laterPart(async () => (await import('./browser/BrowserTab')).BrowserTab);
const ProjectSitePanel = laterPart(
  async () => (await import('../project-site/ProjectSitePanel')).ProjectSitePanel,
);

/** One thing that the sheet can show. Hidden, it keeps its state and takes no input. */
function Layer({
  isVisible,
  children,
}: {
  readonly isVisible: boolean;
  readonly children: ReactNode;
}) {
  return (
    <div className={classes('layer', !isVisible && style.hidden)} inert={!isVisible}>
      <Net subject={isVisible}>{children}</Net>
    </div>
  );
}

function Review() {
  const changes = useWorkspaceStore(({ fileReviewChanges }) => fileReviewChanges);
  const focusPath = useWorkspaceStore(({ fileReviewFocusPath }) => fileReviewFocusPath);
  return <ReviewChangesView changes={changes} focusPath={focusPath} onOpenFile={openProjectFile} />;
}

/**
 * Every web page stays as it is while its tab exists. They keep an order of their own: a page that is
 * moved in the document loads anew.
 */
function BrowserTabs({ isAway }: { readonly isAway: boolean }) {
  const tabs = useWorkspaceStore(({ rightPanelTabs }) => rightPanelTabs);
  const activeId = useWorkspaceStore(({ activeRightPanelTabId }) => activeRightPanelTabId);
  const update = useWorkspaceStore((workspace) => workspace.updateRightPanelBrowserTab);
  return tabs
    .filter((tab) => tab.kind === 'browser')
    .sort((a, b) => (a.id < b.id ? -1 : 1))
    .map(({ id, title, url }) => (
      <Layer key={id} isVisible={id === activeId}>
        <Suspense>
          <BrowserTab
            initialTitle={title}
            initialUrl={url}
            isAway={isAway}
            onTitleChange={(next) => update(id, { title: next })}
            onUrlChange={(next) => update(id, { url: next })}
          />
        </Suspense>
      </Layer>
    ));
}

/** The sheet beside the conversation: what its active tab holds. */
export function RightPanel({
  panelWidth,
  isAway,
}: {
  readonly panelWidth: number;
  /** Another page stands in the place of the workspace. */
  readonly isAway: boolean;
}) {
  const project = useConversationStore(({ selectedProject }) => selectedProject);
  const tabKind = useWorkspaceStore(({ rightPanelTab }) => rightPanelTab);
  const kind = isAway ? undefined : tabKind;
  return (
    <>
      {project && !isAway && (
        <Layer isVisible={kind === 'files'}>
          <FilesView project={project} panelWidth={panelWidth} isActive={kind === 'files'} />
        </Layer>
      )}
      {kind === 'review' && (
        <Layer isVisible>
          <Review />
        </Layer>
      )}
      {kind === 'projectSite' && (
        <Layer isVisible>
          <Suspense fallback={<PanelSkeleton label="正在打开项目总控" />}>
            <ProjectSitePanel />
          </Suspense>
        </Layer>
      )}
      <BrowserTabs isAway={isAway} />
    </>
  );
}
