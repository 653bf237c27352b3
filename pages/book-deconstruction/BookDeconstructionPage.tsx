import { WorkspacePageLayout } from '../shell/WorkspacePageLayout';

export function BookDeconstructionPage() {
  return (
    <WorkspacePageLayout title="拆书">
      <p className="empty">当前版本还没有拆书功能。</p>
    </WorkspacePageLayout>
  );
}
