import { type ComponentType, useEffect, useState } from 'react';
import { Button } from '../kit/Button';
import { Net } from '../kit/Net';
import { useConversationStore } from '../stores/conversationStore';
import { useSettingsStore } from '../stores/settingsStore';
import {
  labelOf,
  loadedPage,
  loadPage,
  type SidePageId,
  type SidePageProps,
} from '../stores/sidePages';
import { LazyPageSkeleton } from './LazyPageSkeleton';
import { WorkspacePageLayout } from './WorkspacePageLayout';

/** A page in the place of the workspace, as soon as its code is there. */
export function SidePage({ page }: { readonly page: SidePageId }) {
  const [loaded, setLoaded] = useState<ComponentType<SidePageProps> | undefined>(() =>
    loadedPage(page),
  );
  const [attempt, setAttempt] = useState(0);
  const [hasFailed, setHasFailed] = useState(false);
  const isLeftSidebarCollapsed = useSettingsStore((settings) => settings.isLeftSidebarCollapsed);
  const project = useConversationStore(({ selectedProject }) => selectedProject);

  // biome-ignore lint/correctness/useExhaustiveDependencies: every attempt loads anew.
  useEffect(() => {
    let isShown = true;
    setHasFailed(false);
    loadPage(page).then(
      (component) => isShown && setLoaded(() => component),
      () => isShown && setHasFailed(true),
    );
    return () => {
      isShown = false;
    };
  }, [page, attempt]);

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
  const Page = loaded;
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
  return hasFailed ? failure : <LazyPageSkeleton label={labelOf(page)} />;
}
