import { type ReactNode, Suspense, useState } from 'react';
import { useAppUpdateStore } from '../stores/appUpdateStore';
import { useAuthStore } from '../stores/authStore';
import { useConversationStore } from '../stores/conversationStore';
import { useSettingsStore } from '../stores/settingsStore';
import {
  AccountLayer,
  AppUpdateDialog,
  ConversationSearchDialog,
  CreditCenterDialog,
  DialogRequestHost,
  InvitationDialog,
  SettingsDialogs,
  SignInDialog,
} from './laterParts';

/** The dialogs that may open over every page. Each reads its own state from its store. */
export function GlobalDialogsHost() {
  const request = useConversationStore(({ dialogRequest }) => dialogRequest);
  const onOpenChange = useConversationStore((store) => store.handleDialogOpenChange);
  const isSearching = useSettingsStore((settings) => settings.isConversationSearchOpen);
  const isInSettings = useSettingsStore(
    (settings) => settings.isSettingsPanelOpen || settings.isInternalSettingsOpen,
  );
  const isInCreditCenter = useSettingsStore((settings) => settings.creditCenterView !== null);
  const isInviting = useSettingsStore((settings) => settings.invitationSource !== null);
  const isSigningIn = useAuthStore(({ loginPromptOpen }) => loginPromptOpen);
  const isAccountKnown = useAuthStore(({ state }) => state.status !== 'loading');
  const isUpdating = useAppUpdateStore((updates) => updates.isDialogOpen);
  return (
    <>
      <Later isOpen={isAccountKnown}>
        <AccountLayer />
      </Later>
      <Later isOpen={isInCreditCenter}>
        <CreditCenterDialog />
      </Later>
      <Later isOpen={isInviting}>
        <InvitationDialog />
      </Later>
      <Later isOpen={isInSettings}>
        <SettingsDialogs />
      </Later>
      <Later isOpen={isSearching}>
        <ConversationSearchDialog />
      </Later>
      <Later isOpen={isSigningIn}>
        <SignInDialog />
      </Later>
      <Later isOpen={request !== null}>
        <DialogRequestHost request={request} onOpenChange={onOpenChange} />
      </Later>
      <Later isOpen={isUpdating}>
        <AppUpdateDialog />
      </Later>
    </>
  );
}

/** Once opened, dialogs stay, so that they can close in their own way. */
function Later({ isOpen, children }: { readonly isOpen: boolean; readonly children: ReactNode }) {
  const [hasOpened, setHasOpened] = useState(isOpen);
  if (isOpen && !hasOpened) setHasOpened(true);
  return hasOpened ? <Suspense>{children}</Suspense> : null;
}
