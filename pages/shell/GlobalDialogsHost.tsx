import { type ReactNode, Suspense, useState } from 'react';
import { DialogNet } from '../kit/DialogNet';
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
  InternalSettingsDialog,
  InvitationDialog,
  SettingsDialog,
  SignInDialog,
} from './laterParts';

const settings = () => useSettingsStore.getState();

/** The dialogs that may open over every page. Each reads its own state from its store. */
export function GlobalDialogsHost() {
  const request = useConversationStore(
    ({ dialogRequest, waitingNotices }) => dialogRequest ?? waitingNotices[0] ?? null,
  );
  const onOpenChange = useConversationStore((store) => store.handleDialogOpenChange);
  const isSearching = useSettingsStore((store) => store.isConversationSearchOpen);
  const isInSettings = useSettingsStore((store) => store.isSettingsPanelOpen);
  const isInInternalSettings = useSettingsStore((store) => store.isInternalSettingsOpen);
  const isInCreditCenter = useSettingsStore((store) => store.creditCenterView !== null);
  const isInviting = useSettingsStore((store) => store.invitationSource !== null);
  const isSigningIn = useAuthStore(({ loginPromptOpen }) => loginPromptOpen);
  const isAccountKnown = useAuthStore(({ state }) => state.status !== 'loading');
  const isUpdating = useAppUpdateStore((updates) => updates.isDialogOpen);
  return (
    <>
      <Later isOpen={isAccountKnown}>
        <AccountLayer />
      </Later>
      <Later isOpen={isInCreditCenter} onClose={() => settings().showCreditCenter(null)}>
        <CreditCenterDialog />
      </Later>
      <Later isOpen={isInviting} onClose={() => settings().showInvitation(null)}>
        <InvitationDialog />
      </Later>
      <Later isOpen={isInSettings} onClose={() => settings().setSettingsPanelOpen(false)}>
        <SettingsDialog />
      </Later>
      <Later
        isOpen={isInInternalSettings}
        onClose={() => settings().setInternalSettingsOpen(false)}
      >
        <InternalSettingsDialog />
      </Later>
      <Later isOpen={isSearching} onClose={() => settings().setConversationSearchOpen(false)}>
        <ConversationSearchDialog />
      </Later>
      <Later isOpen={isSigningIn} onClose={() => useAuthStore.getState().closeLoginPrompt()}>
        <SignInDialog />
      </Later>
      <Later isOpen={request !== null} onClose={() => onOpenChange(false)}>
        <DialogRequestHost request={request} onOpenChange={onOpenChange} />
      </Later>
      <Later isOpen={isUpdating} onClose={() => useAppUpdateStore.getState().closeDialog()}>
        <AppUpdateDialog />
      </Later>
    </>
  );
}

/** Once opened, dialogs stay, so that they can close in their own way. */
function Later({
  isOpen,
  onClose,
  children,
}: {
  readonly isOpen: boolean;
  /** None where there are several dialogs, each with a net of its own. */
  readonly onClose?: () => void;
  readonly children: ReactNode;
}) {
  const [hasOpened, setHasOpened] = useState(isOpen);
  if (isOpen && !hasOpened) setHasOpened(true);
  if (!hasOpened) return null;
  const dialog = <Suspense>{children}</Suspense>;
  if (!onClose) return dialog;
  return (
    <DialogNet isOpen={isOpen} onClose={onClose}>
      {dialog}
    </DialogNet>
  );
}
