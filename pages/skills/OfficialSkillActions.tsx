import type { SkillRecord } from '../../shared/records/skill';
import { Button } from '../kit/Button';
import { useConversationStore } from '../stores/conversationStore';
import { useOneAction } from '../stores/useOneAction';
import style from './skills.module.css';

/** Brings the selected project a skill of the maker's, or its newest version. */
export function OfficialSkillActions({ skill }: { readonly skill: SkillRecord }) {
  const { id, installed, updateAvailable, latestVersion } = skill;
  const installRemoteSkill = useConversationStore((store) => store.installRemoteSkill);
  const { isBusy, act } = useOneAction();
  if (installed && !updateAvailable) return null;
  return (
    <div className={`row-flex ${style.acts}`}>
      <Button
        isSmall
        disabled={isBusy}
        onClick={() => act(() => installRemoteSkill(id, latestVersion))}
      >
        {installed ? (isBusy ? '更新中…' : '更新') : isBusy ? '安装中…' : '安装'}
      </Button>
    </div>
  );
}
