import { type ReactNode, useEffect, useState } from 'react';
import type { SkillRecord } from '../../shared/records/skill';
import { bridge } from '../bridge/bridge';
import { Button } from '../kit/Button';
import { classes } from '../kit/classes';
import { FormError } from '../kit/FormError';
import { useConversationStore } from '../stores/conversationStore';
import { errorText } from '../stores/errorText';
import { startSkillConversation } from '../stores/skillConversations';
import { useOneAction } from '../stores/useOneAction';
import { useReading } from '../stores/useReading';
import { UserSkillImportDialog } from '../workspace/ownSkills/UserSkillImportDialog';
import { UserSkillPreviewDetails } from '../workspace/ownSkills/UserSkillPreviewDetails';
import style from '../workspace/ownSkills/userSkills.module.css';

/** The files of an installed skill as they are now, read anew whenever the list of skills is. */
export function UserSkillPackage({ skill }: { readonly skill: SkillRecord }) {
  const {
    value: found,
    phase,
    reason,
  } = useReading(() => bridge.readUserSkill(skill.id), skill.id, skill);
  return (
    <div className={classes(style.package, style.installed)}>
      <p>{skill.userOrigin === 'conversation' ? '通过对话创建' : '从本机导入'} · 仅保存在本机</p>
      {found && <UserSkillPreviewDetails found={found} />}
      <FormError>{phase === 'error' ? errorText(reason) : null}</FormError>
    </div>
  );
}

interface UserSkillActionsProps {
  readonly skill: SkillRecord;
  /** After the skill has gone, or a conversation has begun with it. */
  readonly onClose: () => void;
  /** The button that hands out the skill's command. */
  readonly copy: ReactNode;
  /** Where the skill comes from, below what one can do with it. */
  readonly children: ReactNode;
}

/** What the author can do with a skill of their own. */
export function UserSkillActions({ skill, onClose, copy, children }: UserSkillActionsProps) {
  const { id, name, skillKey = `user/${skill.id}`, availability = 'ready' } = skill;
  const { ask, reloadSelectedProjectSkills } = useConversationStore.getState();
  const [isUpdating, setIsUpdating] = useState(false);
  const { isBusy, error, act } = useOneAction();

  // biome-ignore lint/correctness/useExhaustiveDependencies: its tools may have come or gone since it was listed.
  useEffect(() => {
    reloadSelectedProjectSkills().catch(() => {});
  }, [id]);

  const remove = async () => {
    const count = await bridge.userSkillRemovalPreview(id);
    ask({
      kind: 'confirm',
      destructive: true,
      title: `移除 ${name}？`,
      description: `影响 ${count} 个本地专家，绑定将显示缺失。原始导入文件与历史对话保留。`,
      confirmText: '确认移除',
      onConfirm: async () => {
        await bridge.removeUserSkill(id);
        await reloadSelectedProjectSkills();
        onClose();
      },
    });
  };

  return (
    <>
      <Button
        isWide
        disabled={isBusy || availability !== 'ready'}
        onClick={() => startSkillConversation(skillKey)}
      >
        在新对话中使用
      </Button>
      {copy}
      <Button isWide disabled={isBusy} onClick={() => setIsUpdating(true)}>
        更新内容
      </Button>
      <Button isWide disabled={isBusy} onClick={() => act(() => bridge.openUserSkillFolder(id))}>
        打开文件夹
      </Button>
      {children}
      <FormError>{error}</FormError>
      <div className={style.upkeep}>
        <Button isSmall onClick={() => act(reloadSelectedProjectSkills)}>
          重新检查
        </Button>
        <Button isSmall tone="quiet" disabled={isBusy} onClick={() => act(remove)}>
          移除
        </Button>
      </div>
      {isUpdating && (
        <UserSkillImportDialog
          updatedId={id}
          onClose={() => setIsUpdating(false)}
          onInstalled={() => {}}
        />
      )}
    </>
  );
}
