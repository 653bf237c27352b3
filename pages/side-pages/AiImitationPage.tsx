import { WorkspacePageLayout } from '../shell/WorkspacePageLayout';

export function AiImitationPage() {
  return (
    <WorkspacePageLayout title="AI图书馆">
      <p className="empty">当前版本还没有 AI 图书馆。</p>
    </WorkspacePageLayout>
  );
}
