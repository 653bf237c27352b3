import type { ConversationMessage, ConversationRecord } from '../../../shared/records/conversation';
import type { ProjectRecord, ProjectScene } from '../../../shared/records/project';
import type { AgentRunInput, RunArtifact } from '../../../shared/records/run';

/**
 * A small work in page memory, so that the pages can be looked at in a plain browser. It is lost
 * when the page reloads.
 */

const now = () => new Date().toISOString();
const previewId = () => `preview-${crypto.randomUUID()}`;

const loadedAt = now();
let projects: readonly ProjectRecord[] = [
  {
    id: 'preview-project',
    name: '未命名项目',
    description: '这是浏览器预览里的示例项目；桌面应用会写入真实的文件夹。',
    scene: 'novel',
    folderPath: 'browser-preview/projects/preview-project',
    createdAt: loadedAt,
    updatedAt: loadedAt,
  },
];
const artifacts = new Map<string, readonly RunArtifact[]>();
const conversations = new Map<string, readonly ConversationRecord[]>();
const messages = new Map<string, readonly ConversationMessage[]>();

export const previewProjects = {
  list: () => [...projects],
  create({ name, description, scene }: Partial<ProjectRecord>): ProjectRecord {
    const project: ProjectRecord = {
      id: previewId(),
      name: name || '未命名项目',
      description: description || '浏览器预览项目。',
      scene: scene ?? 'novel',
      folderPath: 'browser-preview/projects',
      createdAt: now(),
      updatedAt: now(),
    };
    projects = [project, ...projects];
    return project;
  },
  openFolder: (scene?: ProjectScene) =>
    previewProjects.create({
      name: '浏览器预览文件夹',
      description: '浏览器预览无法打开真实文件夹。',
      scene,
    }),
  rename(projectId: string, name: string): ProjectRecord {
    const old = projects.find(({ id }) => id === projectId);
    if (!old) throw new Error(`Project not found: ${projectId}`);
    const renamed = { ...old, name: name.trim() || old.name, updatedAt: now() };
    projects = projects.map((project) => (project === old ? renamed : project));
    return renamed;
  },
  remove(projectId: string): void {
    projects = projects.filter(({ id }) => id !== projectId);
    artifacts.delete(projectId);
    conversations.delete(projectId);
  },
  artifacts: (projectId: string) => [...(artifacts.get(projectId) ?? [])],
};

export const previewConversations = {
  list: (projectId: string) => [...(conversations.get(projectId) ?? [])],
  read: (conversationId: string) => [...(messages.get(conversationId) ?? [])],
  create(projectId: string, title = '新对话'): ConversationRecord {
    const conversation: ConversationRecord = {
      id: previewId(),
      projectId,
      title,
      createdAt: now(),
      updatedAt: now(),
      status: 'idle',
    };
    conversations.set(projectId, [conversation, ...previewConversations.list(projectId)]);
    messages.set(conversation.id, []);
    return conversation;
  },
  change(
    projectId: string,
    conversationId: string,
    change: Partial<ConversationRecord>,
  ): ConversationRecord {
    const list = previewConversations.list(projectId);
    const old = list.find(({ id }) => id === conversationId);
    if (!old) throw new Error(`Conversation not found: ${conversationId}`);
    const changed = { ...old, ...change };
    conversations.set(
      projectId,
      list.map((conversation) => (conversation === old ? changed : conversation)),
    );
    return changed;
  },
  remove(projectId: string, conversationIds: readonly string[]): void {
    const list = previewConversations.list(projectId);
    conversations.set(
      projectId,
      list.filter(({ id }) => !conversationIds.includes(id)),
    );
    for (const id of conversationIds) messages.delete(id);
  },
};

const asSkills = (names: readonly string[]) => names.map((name) => `/${name}`).join(' ');

function previewAnswer(input: AgentRunInput): string {
  const { allowedSkillNames: allowed, expertSystemPrompt: prompt } = input;
  const scope = allowed && (asSkills(allowed) || '当前专家未开放 Skill');
  const promptMode = input.expertPromptMode === 'replace' ? '替代' : '追加';
  return [
    '# 浏览器预览响应',
    '',
    '## 任务',
    input.instruction,
    '',
    '## 上下文',
    `Language：${input.language}`,
    `Model：${input.model ?? 'default'}`,
    `Skill：${asSkills(input.skillNames) || '未指定 Skill'}`,
    `专家 Skill 范围：${scope ?? '自由模式'}`,
    `专家提示词：${prompt ? `${promptMode}（${prompt.length} 字）` : '未配置'}`,
    `引用：${input.references.map(({ label }) => label).join('、') || '未引用文件'}`,
    '',
    '## 执行草案',
    '1. 将用户指令、Skill 指令和本地文件引用组装成一次 Agent Run。',
    '2. 在桌面应用里，运行输入、对话和产物记录会写入用户目录下的集中状态文件夹。',
    '3. 后续阶段会把这条链路扩展成多对话、事件流和 diff 审批。',
    '',
    '## 下一步',
    '在桌面窗口里运行，就可以体验从 `startAgentRun` 到主进程的真实链路。',
  ].join('\n');
}

/** Answers like a run, after a moment, without an agent. */
export async function previewRun(input: AgentRunInput): Promise<RunArtifact> {
  await new Promise((resolve) => setTimeout(resolve, 420));
  const result: RunArtifact = {
    id: crypto.randomUUID(),
    runId: crypto.randomUUID(),
    title: '浏览器预览响应',
    kind: input.outputKind || 'assistant-response',
    content: previewAnswer(input),
    createdAt: now(),
    source: 'browser-preview',
    events: [],
    diagnostic: {
      stderr: '页面在普通浏览器里运行，没有桌面桥接：不会调用写作助手，也不会写入项目文件夹。',
    },
  };
  artifacts.set(input.projectId, [result, ...previewProjects.artifacts(input.projectId)]);
  return result;
}
