import { WorkspacePageLayout } from '../shell/WorkspacePageLayout';

export function SkillsPage() {
  return (
    <WorkspacePageLayout title="skill市场">
      <p className="empty">当前版本还没有 skill 市场。</p>
    </WorkspacePageLayout>
  );
}
