import { useState } from 'react';
import type { SkillRecord } from '../../shared/records/skill';
import { bridge } from '../bridge/bridge';
import { Button } from '../kit/Button';
import { FormError } from '../kit/FormError';
import { useConversationStore } from '../stores/conversationStore';
import { errorText } from '../stores/errorText';
import style from './skills.module.css';

type Act = 'install' | 'update' | 'uninstall';

/** Installs another author's skill, renews it and takes it away. */
export function CommunitySkillActions({ skill }: { readonly skill: SkillRecord }) {
  const [running, setRunning] = useState<Act | null>(null);
  const [error, setError] = useState('');
  const { ask, reloadSelectedProjectSkills } = useConversationStore.getState();
  const { id, name, installed, updateAvailable, catalogUnavailable } = skill;

  const run = async (act: Act, work: () => Promise<void>) => {
    setRunning(act);
    setError('');
    try {
      await work();
    } catch (reason) {
      setError(`${errorText(reason, '操作没有完成。')} 可重新点击操作重试。`);
    } finally {
      setRunning(null);
    }
  };
  const install = (act: 'install' | 'update') =>
    run(act, async () => {
      await bridge.installCommunitySkill(id, act === 'update');
      await reloadSelectedProjectSkills();
    });
  const uninstall = () =>
    run('uninstall', async () => {
      const count = await bridge.communityUninstallPreview(id);
      ask({
        kind: 'confirm',
        title: `卸载 ${name}？`,
        description: `影响 ${count} 个本地专家。专家会保留，对应 Skill 将跳过；重新安装后恢复。`,
        confirmText: '卸载',
        destructive: true,
        onConfirm: async () => {
          await bridge.uninstallCommunitySkill(id);
          await reloadSelectedProjectSkills();
        },
      });
    });

  const buttons = [
    { act: 'install', isShown: !installed, label: '安装', doing: '安装中…', tone: 'primary' },
    { act: 'update', isShown: updateAvailable, label: '更新', doing: '更新中…', tone: 'plain' },
    { act: 'uninstall', isShown: installed, label: '卸载', doing: '卸载中…', tone: 'quiet' },
  ] as const;
  return (
    <>
      {catalogUnavailable && <p className="faint">目录已不可用；本机已安装版本仍可使用。</p>}
      <div className={`row-flex ${style.acts}`}>
        {buttons
          .filter(({ isShown }) => isShown)
          .map(({ act, label, doing, tone }) => (
            <Button
              key={act}
              isSmall
              {...(tone !== 'plain' && { tone })}
              disabled={running !== null || (act === 'install' && catalogUnavailable)}
              onClick={() => void (act === 'uninstall' ? uninstall() : install(act))}
            >
              {running === act ? doing : label}
            </Button>
          ))}
      </div>
      <FormError>{error}</FormError>
    </>
  );
}
