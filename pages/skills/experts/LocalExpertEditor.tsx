import { useState } from 'react';
import type { ExpertRecord, LocalExpertInput } from '../../../shared/records/expert';
import { bridge } from '../../bridge/bridge';
import { Button } from '../../kit/Button';
import { Dialog } from '../../kit/Dialog';
import { Field } from '../../kit/Field';
import { FormError } from '../../kit/FormError';
import { useConversationStore } from '../../stores/conversationStore';
import { useOneAction } from '../../stores/useOneAction';
import own from './experts.module.css';
import { SkillBindings } from './SkillBindings';

const LONGEST = { name: 100, description: 2000, systemPrompt: 50_000 };

const valuesOf = (expert: ExpertRecord | undefined): LocalExpertInput => ({
  name: expert?.name ?? '',
  description: expert?.description ?? '',
  systemPrompt: expert?.systemPrompt ?? '',
  skillBindings: expert?.skillBindings ?? [],
});

function replaceExpert(saved: ExpertRecord): void {
  useConversationStore.setState(({ experts }) => ({
    experts: [...experts.filter(({ id }) => id !== saved.id), saved],
  }));
}

/** Writes an expert of the author's own: who they are, and the skills that they work with. */
export function LocalExpertEditor({
  expert,
  onClose,
  onSaved,
}: {
  readonly expert: ExpertRecord | undefined;
  readonly onClose: () => void;
  readonly onSaved: () => void;
}) {
  const [values, setValues] = useState(() => valuesOf(expert));
  const { isBusy: isSaving, error, act } = useOneAction();
  const isChanged = JSON.stringify(values) !== JSON.stringify(valuesOf(expert));
  const isComplete = values.name.trim() !== '' && values.systemPrompt.trim() !== '';

  const save = async () => {
    const isSaved = await act(async () => {
      const projectId = useConversationStore.getState().selectedProject?.id;
      replaceExpert(await bridge.saveLocalExpert(projectId, values, expert?.id));
    }, '专家没有保存，请稍后重试。');
    if (!isSaved) return;
    onSaved();
    onClose();
  };
  const field = (name: keyof typeof LONGEST, placeholder: string) => ({
    placeholder,
    value: values[name] ?? '',
    maxLength: LONGEST[name],
    onChange: ({ target }: { readonly target: { readonly value: string } }) =>
      setValues({ ...values, [name]: target.value }),
  });

  return (
    <Dialog
      open
      onOpenChange={onClose}
      width={880}
      className="dialog-tall"
      title={expert ? '编辑专家' : '新建专家'}
      description="只保存在本机。填写指令即可使用，Skill 为可选项。"
      // A slip of the mouse must not cost what was written.
      isBlocking={isSaving || isChanged}
      footer={
        <>
          <Button disabled={isSaving} onClick={onClose}>
            取消
          </Button>
          <Button tone="primary" disabled={isSaving || !isComplete} onClick={() => void save()}>
            {isSaving ? '保存中…' : '保存'}
          </Button>
        </>
      }
    >
      <div className={own.editor}>
        <div className={own.fields}>
          <Field label="名称" {...field('name', '例如：悬疑小说编辑')} />
          <Field label="描述（可选）" {...field('description', '一句话介绍专家擅长什么')} />
          <label className="form-row grow">
            <span className="form-label">系统提示词</span>
            <textarea
              className="textarea"
              {...field('systemPrompt', '描述专家的角色、工作方式，以及回答时应遵循的要求…')}
            />
          </label>
          <FormError>{error}</FormError>
        </div>
        <SkillBindings
          bindings={values.skillBindings}
          onChange={(skillBindings) => setValues({ ...values, skillBindings })}
        />
      </div>
    </Dialog>
  );
}
