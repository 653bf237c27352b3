import { useEffect, useState } from 'react';
import type { SkillCreationResult } from '../../../shared/records/run';
import type { SkillRecord } from '../../../shared/records/skill';
import type { UserSkillPreview } from '../../../shared/records/userSkill';
import { bridge } from '../../bridge/bridge';
import { Button } from '../../kit/Button';
import { FormError } from '../../kit/FormError';
import { useConversationStore } from '../../stores/conversationStore';
import { flushEdits } from '../../stores/documents/saveDocument';
import { errorText } from '../../stores/errorText';
import { useSettingsStore } from '../../stores/settingsStore';
import { CREATE_SKILL, startSkillConversation } from '../../stores/skillConversations';
import { useWorkspaceStore } from '../../stores/workspaceStore';
import { UserSkillImportDialog } from '../ownSkills/UserSkillImportDialog';

/** A draft that the agent works on, or has written anew since, is no longer the one to install. */
const useIsExpired = ({ draftId, token }: SkillCreationResult): boolean =>
  useConversationStore(({ isGenerating, renderedMessages }) => {
    if (isGenerating) return true;
    const newest = renderedMessages.findLast(({ skillCreation }) => skillCreation)?.skillCreation;
    return newest?.draftId === draftId && newest.token !== token;
  });

/** What came of a skill that the agent was asked to write. */
export function SkillCreationResultCard({ result }: { readonly result: SkillCreationResult }) {
  const isExpired = useIsExpired(result);
  const { token = '', error = '' } = result;
  if (!token && !error) return null;
  if (isExpired) {
    return <p className="faint">这份技能草稿正在修订或已有更新，请查看最新一轮结果。</p>;
  }
  return <DraftedSkill key={`${token} ${error}`} {...result} />;
}

/** The file of the draft that its author has open, another one with each save. */
const useOpenDraft = (draftId: string) =>
  useWorkspaceStore(({ selectedFile }) =>
    selectedFile?.path.includes(draftId) ? selectedFile : undefined,
  );

/** Whether the draft was installed, here or elsewhere, the host alone knows. */
function useInstallation({ draftId, token = '', error: refusal = '' }: SkillCreationResult) {
  const openDraft = useOpenDraft(draftId);
  const [installed, setInstalled] = useState<SkillRecord>();
  const [error, setError] = useState(refusal);
  const [reading, setReading] = useState<'state' | 'preview' | null>(token ? 'state' : null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: what its author corrects is not installed yet.
  useEffect(() => {
    if (!token) return;
    let isWanted = true;
    bridge
      .readUserSkillPreview(token)
      .then(
        ({ installedSkill }) => {
          if (!isWanted) return;
          setInstalled(installedSkill);
          setError('');
        },
        (reason) => isWanted && setError(errorText(reason)),
      )
      .finally(() => isWanted && setReading(null));
    return () => {
      isWanted = false;
    };
  }, [token, openDraft]);

  /** The package as it is now; none when it turns out to be installed, or no longer to be had. */
  const read = async (): Promise<UserSkillPreview | undefined> => {
    setError('');
    setReading('preview');
    try {
      // The author may have corrected the draft a moment ago.
      await flushEdits();
      const preview = await bridge.readUserSkillPreview(token);
      setInstalled(preview.installedSkill);
      return preview.installedSkill ? undefined : preview;
    } catch (reason) {
      setError(errorText(reason));
      return undefined;
    } finally {
      setReading(null);
    }
  };
  return { installed, setInstalled, error, reading, read };
}

function askForRepair(error: string): void {
  const { addToInstruction, incrementComposerFocusSignal } = useWorkspaceStore.getState();
  addToInstruction(`/${CREATE_SKILL} 请修复技能草稿的校验问题：${error}`);
  incrementComposerFocusSignal();
}

function showOwnSkills(): void {
  useSettingsStore.setState({ skillMarketTab: 'my-skills' });
  useWorkspaceStore.getState().setActivePage('skills');
}

const readingTexts = { state: '读取安装状态…', preview: '校验中…' } as const;

function DraftedSkill(result: SkillCreationResult) {
  const { token } = result;
  const { installed, setInstalled, error, reading, read } = useInstallation(result);
  const [preview, setPreview] = useState<UserSkillPreview>();
  const title = installed ? '技能已安装' : '技能创建结果';
  return (
    <section className="card goal" aria-label={title}>
      <h3>{title}</h3>
      <p>{installed?.name ?? '草稿需通过校验并由你确认安装，才会加入我的技能。'}</p>
      <FormError>{error}</FormError>
      <div className="goal-acts">
        {error && (
          <Button isSmall onClick={() => askForRepair(error)}>
            让 AI 修复
          </Button>
        )}
        {token && !installed && (
          <Button
            isSmall
            tone="primary"
            disabled={reading !== null}
            onClick={async () => setPreview(await read())}
          >
            {reading ? readingTexts[reading] : '预览并安装'}
          </Button>
        )}
        {installed && (
          <>
            <Button isSmall tone="quiet" onClick={showOwnSkills}>
              在技能库查看
            </Button>
            <Button
              isSmall
              onClick={() => startSkillConversation(installed.skillKey ?? `user/${installed.id}`)}
            >
              使用技能
            </Button>
          </>
        )}
      </div>
      {preview && (
        <UserSkillImportDialog
          created={preview}
          onClose={() => setPreview(undefined)}
          onInstalled={setInstalled}
        />
      )}
    </section>
  );
}
