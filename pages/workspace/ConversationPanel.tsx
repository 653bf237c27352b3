import { BrandAvatar } from '../kit/BrandMark';
import { useConversationStore } from '../stores/conversationStore';

export interface ConversationPanelProps {
  /** Set while the right panel is away: the thread then stands in the middle. */
  readonly maxWidth?: number;
  /** The column, in which the marks of the turns hang. */
  readonly progressRoot: HTMLElement | null;
}

export function ConversationPanel({ maxWidth }: ConversationPanelProps) {
  const project = useConversationStore(({ selectedProject }) => selectedProject);
  return (
    <div className="home" style={{ maxWidth }}>
      <div className="home-hello">
        <BrandAvatar />
        <h2>
          想在 <b>{project?.name}</b> 中写些什么？
        </h2>
      </div>
    </div>
  );
}
