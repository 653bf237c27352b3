import { bridge } from '../bridge/bridge';
import type { ConversationStoreAccess } from './conversationState';
import { errorText } from './errorText';

export interface SkillActions {
  chooseLocalSkillsFolder(): Promise<void>;
  resetLocalSkillsPath(): Promise<void>;
  /** After skills have come or gone; without a project, those that every project has. */
  reloadSelectedProjectSkills(): Promise<void>;
}

type Notice = readonly [title: string, text: string];

/** Where the selected project finds the author's own skills. */
export function skillActions({ get, set }: ConversationStoreAccess): SkillActions {
  /** `change` answers what to tell the author; nothing when the author has given up. */
  const act = async (
    failureTitle: string,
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
      get().showNotice(failureTitle, errorText(error, '请稍后重试。'));
    }
  };

  return {
    async reloadSelectedProjectSkills() {
      const projectId = get().selectedProject?.id;
      const skills = await bridge.listSkills(projectId);
      if (get().selectedProject?.id === projectId) set({ skills });
    },
    chooseLocalSkillsFolder: () =>
      act('设置本地 Skills 文件夹失败', async (projectId) => {
        const config = await bridge.chooseLocalSkillsFolder(projectId);
        if (!config) return undefined;
        return ['本地 Skills 文件夹已更新', config.localSkillPath || '已恢复默认位置。'];
      }),
    resetLocalSkillsPath: () =>
      act('恢复默认 Skills 文件夹失败', async (projectId) => {
        const { localSkillPath } = await bridge.setLocalSkillsPath(projectId);
        return ['已恢复默认 Skills 文件夹', localSkillPath];
      }),
  };
}
