import { Suspense, useState } from 'react';
import { SignInDialog } from '../account/SignInDialog';
import { useConversationStore } from '../stores/conversationStore';
import { useSettingsStore } from '../stores/settingsStore';
import { DialogRequestHost } from './DialogRequestHost';
import { SettingsDialogs } from './laterParts';

/** The dialogs that may open over every page. Each reads its own state from its store. */
export function GlobalDialogsHost() {
  const request = useConversationStore(({ dialogRequest }) => dialogRequest);
  const onOpenChange = useConversationStore((store) => store.handleDialogOpenChange);
  return (
    <>
      <Settings />
      <SignInDialog />
      <DialogRequestHost request={request} onOpenChange={onOpenChange} />
    </>
  );
}

/** Once opened they stay, so that they can close in their own way. */
function Settings() {
  const isOpen = useSettingsStore(
    (settings) => settings.isSettingsPanelOpen || settings.isInternalSettingsOpen,
  );
  const [hasOpened, setHasOpened] = useState(isOpen);
  if (isOpen && !hasOpened) setHasOpened(true);
  return hasOpened ? (
    <Suspense>
      <SettingsDialogs />
    </Suspense>
  ) : null;
}
