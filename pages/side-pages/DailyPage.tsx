import { siteAddress } from '../bridge/siteAddress';
import { useIsDark } from '../shell/appearance';
import { BrowserTab } from '../shell/browser/BrowserTab';
import { WorkspacePageLayout } from '../shell/WorkspacePageLayout';

/** The news of the trade, as the maker's site prints them every day. */
export function DailyPage() {
  const theme = useIsDark() ? 'dark' : 'light';
  return (
    <WorkspacePageLayout title="每日情报">
      <BrowserTab
        key={theme}
        initialTitle="每日情报"
        initialUrl={`${siteAddress()}/daily/?theme=${theme}`}
        showToolbar={false}
      />
    </WorkspacePageLayout>
  );
}
