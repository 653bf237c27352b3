import { FolderTree, RefreshCw } from 'lucide-react';
import type { ReactNode } from 'react';
import { IconButton } from '../kit/Button';
import { Spinner } from '../kit/Icon';
import { formatRelativeTime } from './pieces/texts';

function Freshness({
  refreshedAt,
  refreshing,
}: {
  readonly refreshedAt: string | null;
  readonly refreshing: boolean;
}) {
  const age = formatRelativeTime(refreshedAt);
  return (
    <span className="site-fresh" role="status">
      {refreshing && <Spinner />}
      <span className="cut">{refreshing ? '整理中' : age && `更新于 ${age}`}</span>
    </span>
  );
}

/** The pages of the work, how fresh they are, and the way to its files. */
export function SitePanelHead({
  children,
  refreshedAt,
  refreshing = false,
  onRescan,
  onToggleFolder,
  folderOpen = false,
}: {
  readonly children: ReactNode;
  readonly refreshedAt: string | null;
  readonly refreshing?: boolean;
  readonly onRescan?: () => void;
  readonly onToggleFolder?: () => void;
  readonly folderOpen?: boolean;
}) {
  return (
    <header className="site-head">
      {children}
      <Freshness refreshedAt={refreshedAt} refreshing={refreshing} />
      {onRescan && (
        <IconButton
          icon={RefreshCw}
          title="重新扫描项目文件"
          disabled={refreshing}
          onClick={onRescan}
        />
      )}
      {onToggleFolder && (
        <IconButton
          icon={FolderTree}
          title="打开项目文件树"
          data-project-folder-toggle
          aria-expanded={folderOpen}
          onClick={onToggleFolder}
        />
      )}
    </header>
  );
}
