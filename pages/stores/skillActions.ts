import type { SkillSyncResult } from '../../shared/records/skillCatalogue';
import { bridge } from '../bridge/bridge';
import type { ConversationStoreAccess, SharedActions } from './conversationState';
import { errorText } from './errorText';

export interface SkillActions extends Pick<SharedActions, 'reloadSelectedProjectSkills'> {
  /** Brings the selected project's official skills up to date. */
  refreshRemoteSkills(): Promise<void>;
  chooseLocalSkillsFolder(): Promise<void>;
  resetLocalSkillsPath(): Promise<void>;
}

type Notice = readonly [title: string, text: string];

function syncNotice({ installedCount, updatedCount, failed }: SkillSyncResult): Notice {
  const changes =
    installedCount + updatedCount > 0
      ? `安装 ${installedCount} 个，更新 ${updatedCount} 个。`
      : '当前 Skill 已是最新。';
  const [first] = failed;
  if (!first) return ['远程 Skill 已同步', changes];
  const names = failed.map(({ skillId }) => skillId).join('、');
  const lost = `${names} 没有装上：${first.message}`;
  return installedCount + updatedCount > 0
    ? ['部分 Skill 没有同步', `${changes}${lost}`]
    : ['同步远程 Skill 失败', lost];
}

/** Where the selected project finds the author's own skills. */
export function skillActions({ get, set }: ConversationStoreAccess): SkillActions {
  /** `change` answers what to tell the author; nothing when the author has given up. */
  const act = async (
    failureTitle: string,
    otherwise: string,
    change: (projectId: string) => Promise<Notice | undefined>,
  ): Promise<void> => {
    const projectId = get().selectedProject?.id;
    if (projectId === undefined) return;
    try {
      const notice = await change(projectId);
      if (!notice) return;
      const [skillConfig, skills] = await Promise.all([
        bridge.getSkillConfig(projectId),
        bridge.listSkills(projectId),
      ]);
      if (get().selectedProject?.id === projectId) set({ skillConfig, skills });
      get().showNotice(...notice);
    } catch (error) {
      get().showNotice(failureTitle, errorText(error, otherwise));
    }
  };

  return {
    refreshRemoteSkills: () =>
      act('同步远程 Skill 失败', '无法读取远程 Skill Hub。', async (projectId) =>
        syncNotice(await bridge.syncRemoteSkills(projectId)),
      ),
    async reloadSelectedProjectSkills() {
      const projectId = get().selectedProject?.id;
      const skills = await bridge.listSkills(projectId);
      if (get().selectedProject?.id === projectId) set({ skills });
    },
    chooseLocalSkillsFolder: () =>
      act('设置本地 Skills 文件夹失败', '请稍后重试。', async (projectId) => {
        const config = await bridge.chooseLocalSkillsFolder(projectId);
        if (!config) return undefined;
        return ['本地 Skills 文件夹已更新', config.localSkillPath || '已恢复默认位置。'];
      }),
    resetLocalSkillsPath: () =>
      act('恢复默认 Skills 文件夹失败', '请稍后重试。', async (projectId) => {
        const { localSkillPath } = await bridge.setLocalSkillsPath(projectId);
        return ['已恢复默认 Skills 文件夹', localSkillPath];
      }),
  };
}
