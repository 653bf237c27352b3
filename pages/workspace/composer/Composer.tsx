import { ArrowUp, AtSign, Package, Paperclip, Square } from 'lucide-react';
import { type FocusEvent, type FormEvent, Suspense, useMemo, useRef } from 'react';
import { projectCapabilities } from '../../cloud/cloudIds';
import { IconButton } from '../../kit/Button';
import { classes } from '../../kit/classes';
import { Icon } from '../../kit/Icon';
import { laterPart } from '../../kit/laterPart';
import { withShortcutHint } from '../../kit/shortcuts';
import { Tooltip } from '../../kit/Tooltip';
import { track } from '../../stores/analytics';
import { expertInForce, expertSkillNames } from '../../stores/conversationModes';
import { useConversationStore } from '../../stores/conversationStore';
import { isGuided } from '../../stores/guidePrompt';
import { useHasOwnModel } from '../../stores/modelGatewayStore';
import { useSettingsStore } from '../../stores/settingsStore';
import { useWorkspaceStore } from '../../stores/workspaceStore';
import { attachFiles, chooseAttachments } from './attachments';
import style from './Composer.module.css';
import { ComposerField, type ComposerFieldHandle } from './ComposerField';
import { ExpertMenu } from './ExpertMenu';
import { ModelMenu } from './ModelMenu';
import { ReferenceChips } from './ReferenceChips';
import { draftSkills, isSkillUsable } from './skills';
import { useMentionPopup } from './useMentionPopup';

export const MentionPopup = laterPart(async () => (await import('./MentionPopup')).MentionPopup);

/** A click in the popup must arrive before the popup goes. */
const CLOSE_AFTER_BLUR = 120;

/** The form of the home page, which other parts of the page submit by this name. */
export const composerFormId = 'draft-composer-form';

function useSkills() {
  const skills = useConversationStore((store) => store.skills);
  const experts = useConversationStore((store) => store.experts);
  const mode = useWorkspaceStore(({ conversationMode }) => conversationMode);
  return useMemo(() => {
    const allowed = expertSkillNames(expertInForce(mode, experts), experts);
    const usable = skills.filter((skill) => isSkillUsable(skill, allowed));
    return { usable, inDraft: draftSkills(skills, usable) };
  }, [skills, experts, mode]);
}

/** The focus would go with the button. */
const writeOn = () => useWorkspaceStore.getState().incrementComposerFocusSignal();

function SendButtons({ canQueue }: { readonly canQueue: boolean }) {
  const isGenerating = useConversationStore((store) => store.isGenerating);
  const cancelGeneration = useConversationStore((store) => store.cancelGeneration);
  const hasText = useWorkspaceStore(({ instruction }) => instruction.trim() !== '');
  const stop = withShortcutHint('停止任务', 'cancelGeneration');
  const stopAndWriteOn = () => {
    cancelGeneration();
    writeOn();
  };
  const send = isGenerating ? '加入等待队列' : '发送';
  return (
    <>
      {isGenerating && (
        <Tooltip text={stop} side="top">
          <button
            type="button"
            className="composer-stop"
            aria-label="停止任务"
            onClick={stopAndWriteOn}
          >
            <Icon of={Square} size={14} />
          </button>
        </Tooltip>
      )}
      {(canQueue || !isGenerating) && (
        <Tooltip text={send} side="top">
          <button type="submit" className="composer-send" aria-label={send} disabled={!hasText}>
            <Icon of={ArrowUp} />
          </button>
        </Tooltip>
      )}
    </>
  );
}

/** Where the author writes: words, files, books and skills, for whoever is to answer. */
export function Composer({
  projectId,
  formId,
}: {
  readonly projectId: string;
  readonly formId?: string;
}) {
  const files = useConversationStore(({ referenceFiles }) => referenceFiles);
  const handleSubmit = useConversationStore((store) => store.handleSubmit);
  const disabled = useConversationStore(
    ({ runtimeStatus }) => runtimeStatus?.phase === 'unavailable',
  );
  const runtimeError = useConversationStore(({ runtimeStatus }) => runtimeStatus?.error);
  const wantsModelMenu = useSettingsStore((settings) => settings.showComposerModelSelector);
  const hasModelMenu = !useHasOwnModel() && wantsModelMenu;
  const { usable, inDraft } = useSkills();
  const field = useRef<ComposerFieldHandle>(null);
  const { attachLocalFiles, localSkills, messageQueue } = projectCapabilities(projectId);
  const { popup, close, onTrigger, onPopupKey } = useMentionPopup({
    field,
    files,
    skills: localSkills ? usable : undefined,
  });

  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (disabled) return;
    close();
    const text = useWorkspaceStore.getState().instruction.trim();
    if (text && !useConversationStore.getState().isGenerating) {
      track('prompt_submitted', {
        surface: 'conversation',
        inputLength: text.length,
        hasGuideSource: isGuided(useWorkspaceStore.getState().instruction),
      });
    }
    void handleSubmit(event);
    if ((event.nativeEvent as SubmitEvent).submitter) writeOn();
  };
  const closeAfterBlur = ({ currentTarget }: FocusEvent<HTMLFormElement>) =>
    setTimeout(() => {
      if (!currentTarget.contains(document.activeElement)) close();
    }, CLOSE_AFTER_BLUR);

  return (
    <form
      id={formId}
      className={classes('composer', disabled && style.isDisabled)}
      title={disabled ? runtimeError : undefined}
      onSubmit={submit}
      onBlur={closeAfterBlur}
    >
      {popup && (
        <Suspense>
          <MentionPopup {...popup} />
        </Suspense>
      )}
      <ComposerField
        ref={field}
        files={files}
        skills={inDraft}
        disabled={disabled}
        onTrigger={onTrigger}
        onPopupKey={onPopupKey}
        onImagesPasted={(images) => void attachFiles(projectId, images)}
      />
      <ReferenceChips projectId={projectId} />
      <div className="composer-bar">
        {attachLocalFiles && (
          <IconButton
            icon={Paperclip}
            title="添加外部附件"
            onClick={() => void chooseAttachments(projectId)}
          />
        )}
        {localSkills && (
          <IconButton
            icon={Package}
            title="打开 Skill 面板"
            onClick={() => field.current?.openPopup('/')}
          />
        )}
        <IconButton
          icon={AtSign}
          title="插入文件引用"
          onClick={() => field.current?.openPopup('@')}
        />
        <ExpertMenu projectId={projectId} />
        <span className="grow" />
        {hasModelMenu && <ModelMenu />}
        <SendButtons canQueue={messageQueue} />
      </div>
    </form>
  );
}
