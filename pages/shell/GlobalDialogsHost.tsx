import { SignInDialog } from '../account/SignInDialog';
import { useConversationStore } from '../stores/conversationStore';
import { DialogRequestHost } from './DialogRequestHost';
import { InternalSettingsDialog } from './settings/InternalSettingsDialog';
import { SettingsDialog } from './settings/SettingsDialog';

/** The dialogs that may open over every page. Each reads its own state from its store. */
export function GlobalDialogsHost() {
  const request = useConversationStore(({ dialogRequest }) => dialogRequest);
  const onOpenChange = useConversationStore((store) => store.handleDialogOpenChange);
  return (
    <>
      <DialogRequestHost request={request} onOpenChange={onOpenChange} />
      <SignInDialog />
      <SettingsDialog />
      <InternalSettingsDialog />
    </>
  );
}
