import { Activity } from 'lucide-react';
import { IconButton } from '../../kit/Button';
import { useAnalyticsFeed } from '../../stores/analyticsFeed';

export function DevAnalyticsToggle() {
  const { isPanelOpen, togglePanel } = useAnalyticsFeed();
  return (
    <IconButton
      icon={Activity}
      title={isPanelOpen ? '关闭开发埋点面板' : '打开开发埋点面板'}
      aria-pressed={isPanelOpen}
      onClick={togglePanel}
    />
  );
}
