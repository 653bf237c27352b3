import type { ReactNode } from 'react';
import { Dialog } from './Dialog';
import { Net } from './Net';

/** Where a dialog cannot be drawn at all, another one says so. The next opening tries again. */
export function DialogNet({
  isOpen,
  onClose,
  children,
}: {
  readonly isOpen: boolean;
  readonly onClose: () => void;
  readonly children: ReactNode;
}) {
  const instead = (
    <Dialog
      open={isOpen}
      onOpenChange={onClose}
      title="暂时打不开"
      description="这里的内容暂时显示不出来，重新打开会再试一次。"
    />
  );
  return (
    <Net subject={isOpen} instead={instead}>
      {children}
    </Net>
  );
}
