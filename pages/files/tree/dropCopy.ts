import { type DragEvent, useRef, useState } from 'react';
import { bridge } from '../../bridge/bridge';
import { projectCapabilities } from '../../cloud/cloudIds';
import { hasDraggedFiles } from '../../kit/hasDraggedFiles';
import { errorText } from '../../stores/errorText';
import { useProjectSiteStore } from '../../stores/projectSiteStore';
import { toast } from '../../stores/toastStore';

/** Files from the desktop that are dropped on the tree are copied into the folder below them. */
export function useDropCopy(
  projectId: string,
  folderBelow: (event: DragEvent) => string,
  refresh: (folder: string) => Promise<void>,
) {
  const [dropFolder, setDropFolder] = useState<string>();
  const isCopying = useRef(false);
  const { editFiles } = projectCapabilities(projectId);

  const copy = async (files: readonly File[], folder: string) => {
    if (!editFiles) {
      toast.warning('云项目暂不支持上传本机文件');
      return;
    }
    if (isCopying.current) return;
    const paths = files.map(bridge.getDroppedFilePath).filter(Boolean);
    if (paths.length === 0) {
      toast.error('无法读取拖入文件的路径，请使用桌面版应用。');
      return;
    }
    isCopying.current = true;
    try {
      const { copied } = await bridge.copyExternalFiles(projectId, paths, folder);
      useProjectSiteStore.getState().noteChange(projectId);
      await refresh(folder);
      toast.success(`已复制 ${copied.length} 个文件或文件夹`);
    } catch (error) {
      toast.error(`复制失败：${errorText(error)}`);
    } finally {
      isCopying.current = false;
    }
  };

  const dropping = {
    onDragOver: (event: DragEvent) => {
      if (!hasDraggedFiles(event)) return;
      event.preventDefault();
      event.stopPropagation();
      event.dataTransfer.dropEffect = 'copy';
      if (editFiles) setDropFolder(folderBelow(event));
    },
    onDragLeave: ({ currentTarget, relatedTarget }: DragEvent) => {
      const isInside = relatedTarget instanceof Node && currentTarget.contains(relatedTarget);
      if (!isInside) setDropFolder(undefined);
    },
    onDrop: (event: DragEvent) => {
      if (!hasDraggedFiles(event)) return;
      event.preventDefault();
      event.stopPropagation();
      setDropFolder(undefined);
      void copy([...event.dataTransfer.files], folderBelow(event));
    },
  };
  return { dropFolder, dropping };
}
