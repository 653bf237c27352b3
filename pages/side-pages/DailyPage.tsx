import { WorkspacePageLayout } from '../shell/WorkspacePageLayout';

export function DailyPage() {
  return (
    <WorkspacePageLayout title="每日情报">
      <p className="empty">当前版本还没有每日情报。</p>
    </WorkspacePageLayout>
  );
}
