import { inTurn } from '../../shared/inTurn';
import type { SkillSyncResult } from '../../shared/records/skillCatalogue';
import { bridge } from '../bridge/bridge';
import { projectCapabilities } from '../cloud/cloudIds';
import type { ConversationStoreAccess, SharedActions } from './conversationState';
import { errorText } from './errorText';
import { noteWarning } from './noteWarning';
import { toast } from './toastStore';

export interface SkillActions
  extends Pick<SharedActions, 'reloadSelectedProjectSkills' | 'keepSkillsUpToDate'> {
  /** Brings the selected project's official skills up to date. */
  refreshRemoteSkills(): Promise<void>;
  /** Learns what the maker offers the selected project, once, and installs nothing. */
  lookForRemoteSkills(): Promise<void>;
  installRemoteSkill(skillId: string, version?: string): Promise<void>;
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

/** The skills of the selected project: those of the maker, and where it finds others. */
export function skillActions({ get, set }: ConversationStoreAccess): SkillActions {
  /** The projects that know what is on offer. */
  const lookedAt = new Set<string>();
  /** Those whose skills were brought up to date without being asked. */
  const broughtUpToDate = new Set<string>();
  let hasToldOfFailure = false;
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
      await get().reloadSelectedProjectSkills();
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
    async keepSkillsUpToDate(projectId) {
      if (broughtUpToDate.has(projectId) || !projectCapabilities(projectId).localSkills) return;
      broughtUpToDate.add(projectId);
      try {
        const { installedCount, updatedCount, failed } = await bridge.syncRemoteSkills(projectId);
        if (installedCount + updatedCount > 0) await get().reloadSelectedProjectSkills();
        else if (failed[0]) throw new Error(failed[0].message);
      } catch (error) {
        noteWarning('skills.sync.failed', error, { projectId });
        // Without a network every work would say so.
        if (!hasToldOfFailure) toast.warning('远程 Skill 自动同步失败：无法刷新或安装远程 Skill。');
        hasToldOfFailure = true;
      }
    },
    async lookForRemoteSkills() {
      const projectId = get().selectedProject?.id;
      if (projectId === undefined || lookedAt.has(projectId)) return;
      lookedAt.add(projectId);
      await bridge.refreshRemoteSkills(projectId);
      await get().reloadSelectedProjectSkills();
    },
    installRemoteSkill: (skillId, version) =>
      act('安装 Skill 失败', `无法安装 /${skillId}。`, async (projectId) => {
        const { skill } = await bridge.installRemoteSkill(projectId, skillId, version);
        return ['Skill 已安装', `/${skill.name} ${skill.version ?? ''} 已添加到技能库。`];
      }),
    reloadSelectedProjectSkills() {
      const projectId = get().selectedProject?.id;
      // One reading after the other: a late answer would bring back what was removed since.
      return inTurn(`skills:${projectId}`, async () => {
        const [skillConfig, skills] = await Promise.all([
          projectId === undefined ? null : bridge.getSkillConfig(projectId).catch(() => null),
          bridge.listSkills(projectId),
        ]);
        if (get().selectedProject?.id === projectId) set({ skillConfig, skills });
      });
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
