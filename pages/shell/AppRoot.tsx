import { useEffect } from 'react';
import { TooltipProvider } from '../kit/Tooltip';
import { useAuthStore } from '../stores/authStore';
import { useConversationStore } from '../stores/conversationStore';
import { useAppearance } from './appearance';
import { GlobalDialogsHost } from './GlobalDialogsHost';
import { interfaceReloadGuard } from './interfaceReloadGuard';
import { RootLayout } from './RootLayout';
import { ToastViewport } from './ToastViewport';
import { useGlobalShortcuts } from './useGlobalShortcuts';

/** Everything that the main window shows. */
export function AppRoot() {
  useAppearance();
  useGlobalShortcuts();
  useEffect(
    () =>
      window.inkloomShell?.onReloadRequested(() => {
        void interfaceReloadGuard();
      }),
    [],
  );
  useEffect(() => useConversationStore.getState().initialize(), []);
  useEffect(() => useAuthStore.getState().initialize(), []);
  return (
    <TooltipProvider delayDuration={500}>
      <RootLayout />
      <GlobalDialogsHost />
      <ToastViewport />
    </TooltipProvider>
  );
}
