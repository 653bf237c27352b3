import { useState } from 'react';
import { Button } from '../kit/Button';
import { Net } from '../kit/Net';
import { useConversationStore } from '../stores/conversationStore';
import { useSettingsStore } from '../stores/settingsStore';
import { labelOf, loadedPage, loadPage, type SidePageId } from '../stores/sidePages';
import { useReading } from '../stores/useReading';
import { LazyPageSkeleton } from './LazyPageSkeleton';
import { WorkspacePageLayout } from './WorkspacePageLayout';

/** A page in the place of the workspace, as soon as its code is there. */
export function SidePage({ page }: { readonly page: SidePageId }) {
  const [attempt, setAttempt] = useState(0);
  const { value: Page = loadedPage(page), phase } = useReading(() => loadPage(page), attempt);
  const isLeftSidebarCollapsed = useSettingsStore((settings) => settings.isLeftSidebarCollapsed);
  const project = useConversationStore(({ selectedProject }) => selectedProject);

  const failure = (
    <WorkspacePageLayout title={labelOf(page)}>
      <div className="empty">
        <p>页面没有打开。</p>
        <Button isSmall onClick={() => setAttempt(attempt + 1)}>
          重试
        </Button>
      </div>
    </WorkspacePageLayout>
  );
  if (Page) {
    return (
      <Net subject={attempt} instead={failure}>
        <Page
          isLeftSidebarCollapsed={isLeftSidebarCollapsed}
          projectId={project?.id ?? ''}
          projectName={project?.name ?? ''}
        />
      </Net>
    );
  }
  return phase === 'error' ? failure : <LazyPageSkeleton label={labelOf(page)} />;
}
