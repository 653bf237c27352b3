import { WorkspacePageLayout } from '../shell/WorkspacePageLayout';

export function AutomationPage() {
  return (
    <WorkspacePageLayout title="自动化">
      <p className="empty">当前版本还没有自动化功能。</p>
    </WorkspacePageLayout>
  );
}
