import { WorkspacePageLayout } from '../shell/WorkspacePageLayout';

export function DetectPage() {
  return (
    <WorkspacePageLayout title="zuAI检测">
      <p className="empty">当前版本还没有 AI 文本检测。</p>
    </WorkspacePageLayout>
  );
}
