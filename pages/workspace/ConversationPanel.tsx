import { Suspense, useEffect } from 'react';
import { conversationKey } from '../../shared/conversationKey';
import type { ListedProject } from '../bridge/projectOperations';
import { BrandAvatar } from '../kit/BrandMark';
import { laterPart } from '../kit/laterPart';
import { Net } from '../kit/Net';
import { useConversationStore } from '../stores/conversationStore';
import { useOpening } from '../stores/quietMoment';
import { useWorkspaceStore } from '../stores/workspaceStore';
import style from './ConversationPanel.module.css';
import { Composer, composerFormId } from './composer/Composer';
import { DropZone } from './DropZone';
import { askingReply } from './SpokenNews';
import { ConversationThread } from './thread/ConversationThread';

/** It is there by the time that a question has stood long enough to be shown. */
const AskUserCard = laterPart(async () => (await import('./cards/AskUserCard')).AskUserCard);

// Whoever knows what to write begins without these.
const WritingGuide = laterPart(async () => (await import('./guide/WritingGuide')).WritingGuide);
const DramaPitchTicker = laterPart(
  async () => (await import('./guide/DramaPitchTicker')).DramaPitchTicker,
);
const ProjectPicker = laterPart(async () => (await import('./ProjectPicker')).ProjectPicker);
const PromptShortcutsBar = laterPart(
  async () => (await import('./guide/PromptShortcutsBar')).PromptShortcutsBar,
);

/** Few conversations have messages that wait, or a goal. */
const MessageQueuePanel = laterPart(
  async () => (await import('./cards/MessageQueuePanel')).MessageQueuePanel,
);
const GoalStatusCard = laterPart(
  async () => (await import('./cards/GoalStatusCard')).GoalStatusCard,
);

export interface ConversationPanelProps {
  /** The column, in which the marks of the turns hang. */
  readonly progressRoot: HTMLElement | null;
}

/**
 * The middle of the workspace: a new sheet, or the conversation that is selected. Both have the same
 * composer, so that whoever sends a first message can type on.
 */
export function ConversationPanel({ progressRoot }: ConversationPanelProps) {
  const project = useConversationStore(({ selectedProject }) => selectedProject);
  const conversationId = useWorkspaceStore((workspace) => workspace.selectedConversationId);
  const isGenerating = useConversationStore((store) => store.isGenerating);
  if (!project) return null;
  const key = conversationKey(project.id, conversationId);
  return (
    <DropZone projectId={project.id} className={conversationId ? `fill ${style.panel}` : 'home'}>
      {conversationId ? (
        <Net subject={key}>
          <ConversationThread key={key} threadKey={key} progressRoot={progressRoot} />
        </Net>
      ) : (
        <Greeting project={project} />
      )}
      <div className={conversationId ? `dock ${style.dock}` : style.sheet}>
        {conversationId ? (
          <Net subject={key}>
            {!isGenerating && (
              <Suspense>
                <Net subject={key} instead={null}>
                  <PromptShortcutsBar />
                </Net>
                <GoalStatusCard
                  key={`goal:${key}`}
                  projectId={project.id}
                  conversationId={conversationId}
                />
              </Suspense>
            )}
            <Suspense>
              <MessageQueuePanel key={key} projectId={project.id} conversationId={conversationId} />
            </Suspense>
          </Net>
        ) : (
          <Suspense
            fallback={
              <>
                <div className={`guide ${style.guideRoom}`} />
                <span className="project-pick" />
              </>
            }
          >
            <Net subject={project.id} instead={null}>
              {project.scene === 'short-drama' && <DramaPitchTicker />}
              <WritingGuide key={project.id} scene={project.scene} />
            </Net>
            <Net subject={project.id} instead={null}>
              <ProjectPicker project={project} />
            </Net>
          </Suspense>
        )}
        <ComposerSlot
          projectId={project.id}
          conversationId={conversationId}
          column={progressRoot}
        />
      </div>
    </DropZone>
  );
}

function Greeting({ project }: { readonly project: ListedProject }) {
  return (
    <div className="home-hello">
      <BrandAvatar />
      <h2>
        想在 <b>{project.name}</b> 中写些什么？
      </h2>
    </div>
  );
}

/**
 * While the agent asks, its questions stand where the author would write. Whoever is writing there
 * finishes the sentence first: the rest of it would be the answer.
 */
function ComposerSlot({
  projectId,
  conversationId,
  column,
}: {
  readonly projectId: string;
  readonly conversationId: string | null;
  readonly column: HTMLElement | null;
}) {
  const asking = useConversationStore(askingReply);
  const answerAskUser = useConversationStore((store) => store.answerAskUser);
  const hasWords = useWorkspaceStore(({ instruction }) => instruction.trim() !== '');
  const isAsking = useOpening(asking !== undefined, !hasWords, { within: '.composer' });
  useEffect(() => {
    if (!isAsking) return;
    return () => {
      // With the question its focus is gone; who has answered it writes on here, but nobody else.
      if (document.activeElement !== document.body || column?.inert) return;
      useWorkspaceStore.getState().incrementComposerFocusSignal();
    };
  }, [isAsking, column]);
  if (!asking || !isAsking) {
    return <Composer projectId={projectId} formId={conversationId ? undefined : composerFormId} />;
  }
  return (
    <div className={style.asking}>
      <Net subject={asking.runId}>
        <Suspense>
          <AskUserCard
            conversation={conversationKey(projectId, conversationId)}
            events={asking.events ?? []}
            onAnswer={(requestId, answers) => answerAskUser(asking.runId, requestId, answers)}
          />
        </Suspense>
      </Net>
    </div>
  );
}
