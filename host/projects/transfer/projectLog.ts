import type { ConversationMessage, ConversationRecord } from '../../../shared/records/conversation';
import type { ProjectRecord } from '../../../shared/records/project';
import type { RunArtifact } from '../../../shared/records/run';

const MAX_NAME = 60;

/** A name that every system takes as part of a file's name. */
export function safeArchiveName(name: string): string {
  const safe = name
    // biome-ignore lint/suspicious/noControlCharactersInRegex: they may not stand in a file's name.
    .replace(/[\\/:*?"<>|\u0000-\u001f]/g, '-')
    .replace(/\s+/g, ' ')
    .trim();
  return safe.slice(0, MAX_NAME).trim() || '项目';
}

/** The form of this locale is that of the standard: 2030-01-31 18:05:09. */
const localTime = (time: Date): string => time.toLocaleString('sv-SE');

const storedTime = (text: string): string => {
  const time = new Date(text);
  return Number.isNaN(time.getTime()) ? text : localTime(time);
};

export const archiveNameOf = (project: string, time: Date): string =>
  `项目日志-${safeArchiveName(project)}-${localTime(time).replace(/[-:]/g, '').replace(' ', '-')}`;

/** Some results say where in the work they lie. */
type Result = RunArtifact & { readonly relativePath?: string; readonly filePath?: string };

export interface LoggedConversation {
  readonly conversation: ConversationRecord;
  readonly messages: readonly ConversationMessage[];
}

interface LoggedProject {
  readonly project: ProjectRecord;
  readonly conversations: readonly LoggedConversation[];
  readonly artifacts: readonly Result[];
}

const ROLES: Readonly<Record<string, string>> = { user: '用户', assistant: '助手' };

function linesOfMessage({ role, createdAt, content, attachments, failure }: ConversationMessage) {
  const labels = (attachments ?? []).map(({ label }) => label?.trim()).filter(Boolean);
  return [
    `### ${ROLES[role] ?? '系统'} · ${storedTime(createdAt)}`,
    '',
    content.trim() || '（无正文）',
    '',
    ...(labels.length > 0 ? [`附件：${labels.join('、')}`, ''] : []),
    ...(failure
      ? [
          `> 失败：${failure.errorCode}（${failure.failureStage}）`,
          `> 原因：${failure.failureReason}`,
          '',
        ]
      : []),
  ];
}

const linesOfConversation = ({ conversation, messages }: LoggedConversation, index: number) => [
  `## ${index + 1}. ${conversation.title}`,
  '',
  `- 对话 ID：${conversation.id}`,
  `- 创建时间：${storedTime(conversation.createdAt)}`,
  `- 更新时间：${storedTime(conversation.updatedAt)}`,
  `- 状态：${conversation.status}`,
  `- 消息数：${messages.length}`,
  '',
  ...(messages.length > 0 ? messages.flatMap(linesOfMessage) : ['暂无消息。', '']),
];

const lineOfArtifact = ({ createdAt, title, kind, relativePath, filePath }: Result) => {
  const place = relativePath || filePath;
  return `- ${storedTime(createdAt)} · ${title}（${kind}）${place ? ` · ${place}` : ''}`;
};

/** What was said and made in a project, for whoever is to help its author. */
export const writeProjectLog = (
  { project, conversations, artifacts }: LoggedProject,
  exportedAt: Date,
): string =>
  [
    `# 项目日志 · ${project.name}`,
    '',
    `- 项目 ID：${project.id}`,
    `- 项目文件夹：${project.folderPath}`,
    `- 创建时间：${storedTime(project.createdAt)}`,
    `- 更新时间：${storedTime(project.updatedAt)}`,
    `- 导出时间：${localTime(exportedAt)}`,
    `- 对话数：${conversations.length}`,
    '',
    ...(conversations.length > 0
      ? conversations.flatMap(linesOfConversation)
      : ['## 对话', '', '暂无对话。', '']),
    '## 产物清单',
    '',
    ...(artifacts.length > 0 ? artifacts.map(lineOfArtifact) : ['暂无产物。']),
    '',
    '## 原始文件',
    '',
    '同一 zip 内的 `project.json`、`conversations/`、`runs/`、`artifacts/`、`skills/`、`index/` 是项目状态目录的原样拷贝，可用于进一步排查。',
    '',
  ].join('\n');
