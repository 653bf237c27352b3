import { projectCapabilities } from '../../cloud/cloudIds';
import { useConversationStore } from '../../stores/conversationStore';

/** Only works on this machine: the workbench runs their rules itself. */
export const useLocalProjects = () =>
  useConversationStore(({ projects }) => projects).filter(
    ({ id }) => projectCapabilities(id).localExecution,
  );
