import { useAppUpdateStore } from '../../stores/appUpdateStore';

/** Tells that a new version waits to be installed, and leads to it. */
export function UpdatePill() {
  const status = useAppUpdateStore((updates) => updates.status);
  const openDialog = useAppUpdateStore((updates) => updates.openDialog);
  if (!status) return null;
  const { canInstall, preparingInstall, installing } = status;
  if (!canInstall && !preparingInstall && !installing) return null;
  const [text, title] = preparingInstall
    ? ['准备中', '更新已下载，正在准备安装']
    : installing
      ? ['安装中', '正在安装更新']
      : ['更新', '更新已下载，可立即重启更新'];
  return (
    <button type="button" className="pill" title={title} disabled={installing} onClick={openDialog}>
      {text}
    </button>
  );
}
