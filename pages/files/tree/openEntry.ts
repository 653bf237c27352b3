import { useConversationStore } from '../../stores/conversationStore';
import { errorText } from '../../stores/errorText';
import type { FileTarget } from '../../stores/fileActions';
import { toast } from '../../stores/toastStore';

export const openEntry = (entry: FileTarget): Promise<unknown> =>
  useConversationStore
    .getState()
    .openFile(entry)
    .catch((error) => toast.error(errorText(error, `无法打开 ${entry.path}`)));
