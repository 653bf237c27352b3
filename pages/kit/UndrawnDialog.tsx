import { Dialog } from './Dialog';

/** Stands in for a dialog that could not be drawn. */
export function UndrawnDialog({
  isOpen,
  onClose,
}: {
  readonly isOpen: boolean;
  readonly onClose: () => void;
}) {
  return (
    <Dialog
      open={isOpen}
      onOpenChange={onClose}
      title="暂时打不开"
      description="这里的内容暂时显示不出来，重新打开会再试一次。"
    />
  );
}
