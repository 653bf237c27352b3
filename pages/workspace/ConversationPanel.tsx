import { conversationKey } from '../../shared/conversationKey';
import type { ListedProject } from '../bridge/projectOperations';
import { BrandAvatar } from '../kit/BrandMark';
import { useConversationStore } from '../stores/conversationStore';
import { isPlaceholder } from '../stores/messages/threadMessage';
import { useWorkspaceStore } from '../stores/workspaceStore';
import style from './ConversationPanel.module.css';
import { AskUserCard } from './cards/AskUserCard';
import { MessageQueuePanel } from './cards/MessageQueuePanel';
import { hasPendingAskUser } from './cards/questions';
import { Composer, composerFormId } from './composer/Composer';
import { DropZone } from './DropZone';
import { ProjectPicker } from './ProjectPicker';
import { ConversationThread } from './thread/ConversationThread';

export interface ConversationPanelProps {
  /** The column, in which the marks of the turns hang. */
  readonly progressRoot: HTMLElement | null;
}

/** The middle of the workspace: a new sheet, or the conversation that is selected. */
export function ConversationPanel({ progressRoot }: ConversationPanelProps) {
  const project = useConversationStore(({ selectedProject }) => selectedProject);
  const conversationId = useWorkspaceStore((workspace) => workspace.selectedConversationId);
  if (!project) return null;
  if (!conversationId) return <HomeState project={project} />;
  const key = conversationKey(project.id, conversationId);
  return (
    <DropZone projectId={project.id} className={style.panel}>
      <ConversationThread key={key} threadKey={key} progressRoot={progressRoot} />
      <div className={`dock ${style.dock}`}>
        <MessageQueuePanel key={key} projectId={project.id} conversationId={conversationId} />
        <ComposerSlot projectId={project.id} />
      </div>
    </DropZone>
  );
}

function HomeState({ project }: { readonly project: ListedProject }) {
  return (
    <DropZone projectId={project.id} className="home">
      <div className="home-hello">
        <BrandAvatar />
        <h2>
          想在 <b>{project.name}</b> 中写些什么？
        </h2>
      </div>
      <div>
        <ProjectPicker project={project} />
        <Composer projectId={project.id} formId={composerFormId} />
      </div>
    </DropZone>
  );
}

/** While the agent asks, its questions stand where the author would write. */
function ComposerSlot({ projectId }: { readonly projectId: string }) {
  const asking = useConversationStore(({ isGenerating, messages }) => {
    const reply = isGenerating ? messages.findLast(isPlaceholder) : undefined;
    return hasPendingAskUser(reply?.events) ? reply : undefined;
  });
  const answerAskUser = useConversationStore((store) => store.answerAskUser);
  if (!asking) return <Composer projectId={projectId} />;
  return (
    <div className={style.asking}>
      <AskUserCard
        events={asking.events ?? []}
        onAnswer={(requestId, answers) => answerAskUser(asking.runId, requestId, answers)}
      />
    </div>
  );
}
