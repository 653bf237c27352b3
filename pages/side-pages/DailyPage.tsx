import { siteAddress } from '../bridge/siteAddress';
import { BrowserTab } from '../shell/browser/BrowserTab';
import { WorkspacePageLayout } from '../shell/WorkspacePageLayout';

/** The news of the trade, as the maker's site prints them every day. */
export function DailyPage() {
  const theme = document.documentElement.classList.contains('dark') ? 'dark' : 'light';
  return (
    <WorkspacePageLayout title="每日情报">
      <BrowserTab
        initialTitle="每日情报"
        initialUrl={`${siteAddress()}/daily/?theme=${theme}`}
        showToolbar={false}
      />
    </WorkspacePageLayout>
  );
}
