import { TooltipProvider } from '../kit/Tooltip';
import { useAppearance } from './appearance';
import { GlobalDialogsHost } from './GlobalDialogsHost';
import { RootLayout } from './RootLayout';
import { useStartup } from './startup';
import { ToastViewport } from './ToastViewport';
import { useGlobalShortcuts } from './useGlobalShortcuts';

/** Everything that the main window shows. */
export function AppRoot() {
  useAppearance();
  useGlobalShortcuts();
  useStartup();
  return (
    <TooltipProvider delayDuration={500}>
      <RootLayout />
      <GlobalDialogsHost />
      <ToastViewport />
    </TooltipProvider>
  );
}
