import { localSkillsDefaultPath } from '../../bridge/localSkillsPath';
import { Button } from '../../kit/Button';
import { Dialog, type Opening } from '../../kit/Dialog';
import { useConversationStore } from '../../stores/conversationStore';
import styles from './settings.module.css';

/** Where the selected project finds the author's own skills. */
export function LocalSkillsDialog({ open, onOpenChange }: Opening) {
  const hasProject = useConversationStore(({ selectedProject }) => selectedProject !== null);
  const skillConfig = useConversationStore((store) => store.skillConfig);
  const skills = useConversationStore((store) => store.skills);
  const { chooseLocalSkillsFolder, resetLocalSkillsPath } = useConversationStore.getState();
  const path = skillConfig?.localSkillPath || localSkillsDefaultPath;
  const count = skills.filter(({ source }) => source === 'local').length;
  return (
    <Dialog
      open={open}
      onOpenChange={onOpenChange}
      title="本地 Skills"
      description="管理当前项目用于读取本地 Skill 的文件夹。"
      footer={
        <>
          <Button disabled={!hasProject} onClick={() => void resetLocalSkillsPath()}>
            恢复默认
          </Button>
          <Button
            tone="primary"
            disabled={!hasProject}
            onClick={() => void chooseLocalSkillsFolder()}
          >
            选择文件夹
          </Button>
        </>
      }
    >
      <p className="setting-note">当前文件夹</p>
      <p className={styles.path}>{hasProject ? path : '未选择项目'}</p>
      <p>已读取 {count} 个本地 Skill</p>
      <p className="setting-note">更换文件夹后会重新扫描当前项目可用的本地 Skill。</p>
    </Dialog>
  );
}
