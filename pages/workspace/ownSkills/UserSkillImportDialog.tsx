import { useState } from 'react';
import type { SkillRecord } from '../../../shared/records/skill';
import type { UserSkillPreview } from '../../../shared/records/userSkill';
import { bridge } from '../../bridge/bridge';
import { Button } from '../../kit/Button';
import { Select } from '../../kit/Choice';
import { Dialog } from '../../kit/Dialog';
import { Field } from '../../kit/Field';
import { FormError } from '../../kit/FormError';
import { isMacPlatform } from '../../kit/shortcuts';
import { useConversationStore } from '../../stores/conversationStore';
import { useOneAction } from '../../stores/useOneAction';
import { UserSkillPreviewDetails } from './UserSkillPreviewDetails';
import style from './userSkills.module.css';

const MAX_NAME = 100;
const MAX_DESCRIPTION = 2000;

/** Stands for a skill that is not there yet, where the id of an earlier one could stand. */
const NEW = 'new';

const sizeOf = ({ files }: UserSkillPreview) =>
  (files.reduce((sum, { size }) => sum + size, 0) / 1024).toFixed(1);

interface Held {
  readonly preview: UserSkillPreview;
  readonly name: string;
  readonly description: string;
  readonly target: string;
}

const hold = (preview: UserSkillPreview, target = NEW): Held => ({
  preview,
  name: preview.name,
  description: preview.description,
  target,
});

export interface UserSkillImportDialogProps {
  /** A skill that the agent has drafted: there is nothing to pick, and closing keeps it for later. */
  readonly created?: UserSkillPreview;
  /** The skill whose files are to be replaced. */
  readonly updatedId?: string;
  readonly onClose: () => void;
  readonly onInstalled: (skill: SkillRecord) => void;
}

const titleOf = ({ created, updatedId }: UserSkillImportDialogProps) => {
  if (created) return '安装创建的技能';
  return updatedId ? '更新技能内容' : '导入技能';
};

/** Shows what a package holds before anything of it is kept, and installs exactly that. */
export function UserSkillImportDialog(props: UserSkillImportDialogProps) {
  const { created, updatedId, onClose, onInstalled } = props;
  const [held, setHeld] = useState(() => created && hold(created, created.targetId));
  const { isBusy, error, act } = useOneAction();

  const pick = (picker?: 'folder') =>
    act(async () => {
      const preview = await bridge.previewUserSkill(...(picker ? [picker] : []));
      if (!preview) return;
      // One that has gone already must not keep the new one away.
      if (held) await bridge.cancelUserSkillPreview(held.preview.token).catch(() => {});
      setHeld(hold(preview, updatedId));
    });

  const install = ({ preview, name, description, target }: Held) =>
    act(async () => {
      const { token, digest } = preview;
      const targetId = target === NEW ? undefined : target;
      const skill = await bridge.installUserSkill({ token, digest, name, description, targetId });
      await useConversationStore.getState().reloadSelectedProjectSkills();
      onInstalled(skill);
      onClose();
    });

  const close = () => {
    if (isBusy) return;
    if (held && !created) bridge.cancelUserSkillPreview(held.preview.token).catch(() => {});
    onClose();
  };

  const isUpdate = held !== undefined && held.target !== NEW;
  return (
    <Dialog
      open
      onOpenChange={(open) => !open && close()}
      title={titleOf(props)}
      description="确认后保存到“我的技能”，本机所有项目均可使用。脚本和依赖不会自动执行或安装。"
      className="dialog-tall"
      width={560}
      footer={
        <>
          <FormError className={style.error}>{error}</FormError>
          <Button onClick={close} disabled={isBusy}>
            取消
          </Button>
          <Button
            tone="primary"
            disabled={isBusy || !held?.name.trim() || !held.description.trim()}
            onClick={() => held && install(held)}
          >
            {isBusy ? '处理中…' : isUpdate ? '确认更新 / 恢复' : '确认安装'}
          </Button>
        </>
      }
    >
      <div className={style.form}>
        {!created && <Pickers isBusy={isBusy} onPick={pick} />}
        {held && (
          <HeldPackage
            held={held}
            canChoose={!updatedId}
            isBusy={isBusy}
            onChange={(change) => setHeld({ ...held, ...change })}
          />
        )}
      </div>
    </Dialog>
  );
}

function Pickers({
  isBusy,
  onPick,
}: {
  readonly isBusy: boolean;
  readonly onPick: (picker?: 'folder') => void;
}) {
  const isMac = isMacPlatform();
  return (
    <div className={`fine ${style.pick}`}>
      <Button disabled={isBusy} onClick={() => onPick()}>
        {isBusy ? '处理中…' : isMac ? '选择文件或文件夹' : '选择文件'}
      </Button>
      {!isMac && (
        <Button disabled={isBusy} onClick={() => onPick('folder')}>
          选择文件夹
        </Button>
      )}
      <span className="cut">支持 SKILL.md、技能文件夹和 ZIP 压缩包，选择后自动识别。</span>
    </div>
  );
}

function HeldPackage({
  held: { preview, name, description, target },
  canChoose,
  isBusy,
  onChange,
}: {
  readonly held: Held;
  readonly canChoose: boolean;
  readonly isBusy: boolean;
  readonly onChange: (change: Partial<Held>) => void;
}) {
  const { matches, version, files, editedIds } = preview;
  return (
    <>
      <Field
        label="技能名称"
        value={name}
        maxLength={MAX_NAME}
        disabled={isBusy}
        onChange={(event) => onChange({ name: event.target.value })}
      />
      <Field
        label="用途描述"
        value={description}
        maxLength={MAX_DESCRIPTION}
        disabled={isBusy}
        onChange={(event) => onChange({ description: event.target.value })}
      />
      {canChoose && matches.length > 0 && (
        <div className="form-row">
          <span className="form-label">发现相同或相似技能；相同内容默认定位已有条目。</span>
          <Select
            label="冲突处理"
            value={target}
            disabled={isBusy}
            onChange={(next) => onChange({ target: next })}
            options={[
              { value: NEW, label: '作为新技能安装（相同内容不重复安装）' },
              ...matches.map((match) => ({
                value: match.id,
                label: `${match.removed ? '恢复' : '更新'}：${match.name}${match.identical ? ' · 内容相同' : ''}`,
              })),
            ]}
          />
        </div>
      )}
      {editedIds?.includes(target) && (
        <p className="notice notice-warning">
          你在这个技能的文件夹里改过的内容会被换掉，要留的请先抄出来。
        </p>
      )}
      <div className={style.package}>
        <p className="num">
          版本 {version} · {files.length} 个文件 · {sizeOf(preview)} KiB
        </p>
        <UserSkillPreviewDetails found={preview} />
      </div>
    </>
  );
}
