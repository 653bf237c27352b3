import { type ReactNode, Suspense } from 'react';
import { laterPart } from './laterPart';
import { Net } from './Net';

const UndrawnDialog = laterPart(async () => (await import('./UndrawnDialog')).UndrawnDialog);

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
  // What kept the dialog from being read may keep this one from it as well.
  const instead = (
    <Net subject={isOpen} instead={null}>
      <Suspense>
        <UndrawnDialog isOpen={isOpen} onClose={onClose} />
      </Suspense>
    </Net>
  );
  return (
    <Net subject={isOpen} instead={instead}>
      {children}
    </Net>
  );
}
