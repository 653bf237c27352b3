import { Globe, type LucideIcon } from 'lucide-react';
import { lazy, type ReactNode, Suspense } from 'react';
import { FilesView } from '../files/FilesView';
import { ReviewChangesView } from '../files/review/ReviewChangesView';
import { classes } from '../kit/classes';
import { Icon } from '../kit/Icon';
import { useConversationStore } from '../stores/conversationStore';
import { openProjectFile } from '../stores/openProjectFile';
import { useWorkspaceStore } from '../stores/workspaceStore';
import style from './RightPanel.module.css';

const ProjectSitePanel = lazy(async () => ({
  default: (await import('../project-site/ProjectSitePanel')).ProjectSitePanel,
}));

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
      {children}
    </div>
  );
}

function NotYet({ icon, children }: { readonly icon: LucideIcon; readonly children: ReactNode }) {
  return (
    <div className={classes('empty', style.notYet)}>
      <Icon of={icon} size={24} />
      <p>{children}</p>
    </div>
  );
}

function Review() {
  const changes = useWorkspaceStore(({ fileReviewChanges }) => fileReviewChanges);
  const focusPath = useWorkspaceStore(({ fileReviewFocusPath }) => fileReviewFocusPath);
  return <ReviewChangesView changes={changes} focusPath={focusPath} onOpenFile={openProjectFile} />;
}

/** The sheet beside the conversation: what its active tab holds. */
export function RightPanel({ panelWidth }: { readonly panelWidth: number }) {
  const project = useConversationStore(({ selectedProject }) => selectedProject);
  const kind = useWorkspaceStore(({ rightPanelTab }) => rightPanelTab);
  return (
    <>
      {project && (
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
          <Suspense>
            <ProjectSitePanel />
          </Suspense>
        </Layer>
      )}
      {kind === 'browser' && (
        <Layer isVisible>
          <NotYet icon={Globe}>当前版本还没有内置浏览器。</NotYet>
        </Layer>
      )}
    </>
  );
}
