import { Dialog } from 'radix-ui';
import { createContext, type ReactNode, type RefObject, use, useEffect, useRef } from 'react';
import { DrawerSheet } from '../../kit/DrawerSheet';
import { useReturnedFocus } from '../../kit/returnedFocus';

/** The panel, which a drawer covers from edge to edge. */
export const DrawerPlaceContext = createContext<RefObject<HTMLElement | null>>({ current: null });

/**
 * A note that slips in over the panel. Its owner shows it as long as there is something to say. The
 * conversation beside it stays within reach.
 */
export function SiteDrawer({
  title,
  onClose,
  children,
}: {
  readonly title: string;
  readonly onClose: () => void;
  readonly children: ReactNode;
}) {
  const place = use(DrawerPlaceContext);
  const veil = useRef<HTMLDivElement>(null);
  const returnFocus = useReturnedFocus(true);

  // What lies under the veil is neither seen nor stepped through.
  useEffect(() => {
    const covered = [...(place.current?.children ?? [])]
      .filter((element) => element !== veil.current)
      .filter((element) => element instanceof HTMLElement);
    for (const element of covered) element.inert = true;
    return () => {
      for (const element of covered) element.inert = false;
    };
  }, [place]);

  return (
    <Dialog.Root open modal={false} onOpenChange={onClose}>
      <Dialog.Portal container={place.current}>
        {/* biome-ignore lint/a11y/noStaticElementInteractions: Escape and the button do the same. */}
        {/* biome-ignore lint/a11y/useKeyWithClickEvents: as above. */}
        <div
          ref={veil}
          className="drawer-veil"
          onClick={({ target, currentTarget }) => target === currentTarget && onClose()}
        >
          <DrawerSheet
            title={title}
            aria-modal="true"
            onOpenAutoFocus={(event) => {
              event.preventDefault();
              if (event.currentTarget instanceof HTMLElement) event.currentTarget.focus();
            }}
            onCloseAutoFocus={returnFocus}
            onEscapeKeyDown={(event) => event.stopPropagation()}
            onInteractOutside={(event) => event.preventDefault()}
          >
            {children}
          </DrawerSheet>
        </div>
      </Dialog.Portal>
    </Dialog.Root>
  );
}
