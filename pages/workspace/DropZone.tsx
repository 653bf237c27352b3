import { type DragEvent, type ReactNode, useState } from 'react';
import { projectCapabilities } from '../cloud/cloudIds';
import { hasDraggedFiles } from '../kit/hasDraggedFiles';
import { attachFiles } from './composer/attachments';

/** Files dropped anywhere on the conversation go with the next message. */
export function DropZone({
  projectId,
  className,
  children,
}: {
  readonly projectId: string;
  readonly className?: string;
  readonly children: ReactNode;
}) {
  // Every element on the way is entered and left; the files are gone when none is left any more.
  const [depth, setDepth] = useState(0);
  const { attachLocalFiles } = projectCapabilities(projectId);
  const onFiles = (action: (event: DragEvent) => void) => (event: DragEvent) => {
    if (!hasDraggedFiles(event)) return;
    event.preventDefault();
    action(event);
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the attachment button does the same by key.
    <div
      className={className}
      onDragEnter={onFiles(() => setDepth((entered) => entered + 1))}
      onDragLeave={onFiles(() => setDepth((entered) => Math.max(0, entered - 1)))}
      onDragOver={onFiles(({ dataTransfer }) => {
        dataTransfer.dropEffect = 'copy';
      })}
      onDrop={onFiles(({ dataTransfer }) => {
        setDepth(0);
        const files = [...dataTransfer.files];
        if (files.length > 0) void attachFiles(projectId, files);
      })}
    >
      {children}
      {depth > 0 && attachLocalFiles && <div className="drop-veil" />}
    </div>
  );
}
