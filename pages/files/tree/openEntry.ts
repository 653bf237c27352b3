import type { ProjectFileEntry } from '../../../shared/records/file';
import { useConversationStore } from '../../stores/conversationStore';
import { errorText } from '../../stores/errorText';
import { toast } from '../../stores/toastStore';

export const openEntry = (entry: ProjectFileEntry): Promise<unknown> =>
  useConversationStore
    .getState()
    .openFile(entry)
    .catch((error) => toast.error(errorText(error, `无法打开 ${entry.path}`)));
