import { DRAMA_PITCH_URL } from '../../../shared/addresses';
import { localSkillsDefaultPath } from '../localSkillsPath';
import { type PreviewAnswers, refuses } from './contract';

const previewShortcut = {
  kind: 'suggestion',
  targets: 'both',
  enabled: true,
  sortOrder: 0,
} as const;

const refusesSkills = refuses('请在桌面客户端导入技能。');
const refusesCommunitySkills = refuses('请在桌面客户端操作社区 Skill。');

export const catalogueAnswers = {
  listPromptShortcuts: () => [
    {
      ...previewShortcut,
      id: 'preview-document',
      title: '文档处理',
      prompt: '请帮我处理这份文档，并先确认目标、受众和输出格式。',
      page: 0,
    },
    {
      ...previewShortcut,
      id: 'preview-outline',
      title: '整理思路',
      prompt: '请根据当前对话整理核心观点、待办事项和下一步建议。',
      page: 1,
    },
  ],
  searchLibraryBooks: () => [],
  getZeroStateExamples: (scene, task) => ({ scene, task, examples: [] }),
  getZeroStateLabels: () => ({ labels: {} }),
  listDramaPitch: () => ({ items: [], allUrl: DRAMA_PITCH_URL }),
  previewUserSkill: refusesSkills,
  readUserSkillPreview: refusesSkills,
  cancelUserSkillPreview: refusesSkills,
  installUserSkill: refusesSkills,
  readUserSkill: refusesSkills,
  openUserSkillFolder: refusesSkills,
  userSkillRemovalPreview: refusesSkills,
  removeUserSkill: refusesSkills,
  refreshCommunityCatalog: refuses('请在桌面客户端中刷新社区目录。'),
  installCommunitySkill: refusesCommunitySkills,
  uninstallCommunitySkill: refusesCommunitySkills,
  communityUninstallPreview: refusesCommunitySkills,
  saveLocalExpert: refuses('请在桌面客户端中创建本地专家。'),
  deleteLocalExpert: refuses('请在桌面客户端中管理本地专家。'),

  listSkills: () => [
    {
      id: 'longform-writing',
      name: 'longform-writing',
      description: '长文本写作 Skill',
      path: 'skills/longform-writing',
      source: 'system',
      installed: true,
    },
  ],
  getSkillConfig: () => ({ localSkillPath: localSkillsDefaultPath }),
  installRemoteSkill: (_projectId, skillId, version) => ({
    skill: {
      id: skillId,
      name: skillId,
      description: '浏览器预览不会下载远程 Skill。',
      path: 'browser-preview/remote-skills',
      source: 'system',
      version,
      installed: true,
    },
    config: {
      localSkillPath: localSkillsDefaultPath,
      ...(version && { lockedVersions: { [skillId]: version } }),
    },
  }),
  refreshRemoteSkills: () => ({
    hubUrl: 'browser-preview://skills/registry.json',
    skillCount: 0,
  }),
  syncRemoteSkills: () => ({
    hubUrl: 'browser-preview://skills/registry.json',
    installedCount: 0,
    updatedCount: 0,
    failed: [],
  }),
  chooseLocalSkillsFolder: () => ({ localSkillPath: localSkillsDefaultPath }),
  setLocalSkillsPath: (_projectId, path) => ({
    localSkillPath: path || localSkillsDefaultPath,
  }),
} satisfies PreviewAnswers;
