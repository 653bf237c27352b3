import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import type { runFeedbackChannels } from '../../../bridge/channels/agent';
import type { Served } from '../../../bridge/contract';
import { isRecord } from '../../../shared/jsonValues';
import { oneAnswer } from '../../../shared/oneAnswer';
import type { ConversationMessage } from '../../../shared/records/conversation';
import type { ProjectRecord } from '../../../shared/records/project';
import type { RunEvent } from '../../../shared/records/runEvent';
import { submitDesktopDiagnosticReport } from '../../auth/accountWork';
import type { Page } from '../../channels';
import { desktop } from '../../desktop/port';
import { readJsonFile, writeJsonFileAtomically } from '../../disk/jsonFiles';
import { readConversation } from '../../projects/conversations';
import { readProject } from '../../projects/projectStore';
import { readRunEvents, runDir } from '../../projects/runRecords';
import { projectStateRoot } from '../../projects/stateRoots';
import { createSanitizer } from './sanitize';

const MAX_FEEDBACK_BYTES = 20 * 1024 * 1024;
const DRAFT_TTL_MS = 10 * 60_000;
const MAX_ADDITIONAL_INFO_LENGTH = 4000;
const RECENT_TURNS = 3;
const MOST_MESSAGES = 20;

interface StoredFeedbackDraft {
  readonly projectId: string;
  readonly runId: string;
  readonly report: object;
  readonly expiresAt: number;
}

const drafts = new Map<string, StoredFeedbackDraft>();

function dropExpiredDrafts(): void {
  for (const [id, { expiresAt }] of drafts) if (expiresAt <= Date.now()) drafts.delete(id);
}

const receiptPath = (project: ProjectRecord, runId: string) =>
  join(runDir(project, runId), 'feedback.json');

function textOfReport(report: object): string {
  const text = JSON.stringify(report);
  if (Buffer.byteLength(text) > MAX_FEEDBACK_BYTES) {
    throw new Error('诊断信息超过 20MB，暂时无法上传。');
  }
  return text;
}

/** The last turns up to the run's own message. */
export function recentConversationMessages(
  messages: readonly ConversationMessage[],
  runId: string,
): readonly ConversationMessage[] {
  const upToRun = messages.slice(0, messages.findLastIndex((one) => one.runId === runId) + 1);
  const questions = upToRun.flatMap(({ role }, index) => (role === 'user' ? index : []));
  return upToRun.slice(questions.at(-RECENT_TURNS) ?? questions[0] ?? 0).slice(-MOST_MESSAGES);
}

/** What the maker gets to see of a failed run: how it went wrong, and nothing of the work itself. */
export function buildReport(
  { runId, conversationId }: { readonly runId: string; readonly conversationId: string },
  messages: readonly ConversationMessage[],
  events: readonly RunEvent[],
  localRoots: readonly string[],
) {
  const clean = createSanitizer(localRoots);
  const failed = messages.findLast(
    (message) => message.runId === runId && message.role === 'assistant' && message.failure,
  );
  if (!failed) throw new Error('未找到这次失败的本地诊断记录。');
  const cleanEvents = events.flatMap(clean.event);
  return {
    schemaVersion: 1,
    runId,
    conversationId,
    createdAt: new Date().toISOString(),
    app: {
      version: desktop.app.getVersion(),
      platform: process.platform,
      arch: process.arch,
      electronVersion: process.versions.electron ?? '',
      nodeVersion: process.versions.node,
    },
    failure: clean.value(failed.failure),
    conversation: recentConversationMessages(messages, runId).map((message) => ({
      role: message.role,
      createdAt: message.createdAt,
      content: clean.text(message.content),
      runId: message.runId,
      ...(message.attachments && {
        attachments: message.attachments.map(({ kind }) => ({ kind })),
      }),
    })),
    events: cleanEvents,
    runJsonl: {
      fileName: 'events.jsonl',
      content: cleanEvents.map((event) => `${JSON.stringify(event)}\n`).join(''),
    },
  };
}

async function upload(draftId: string, draft: StoredFeedbackDraft, text: string) {
  const { projectId, runId } = draft;
  const { feedbackId, submittedAt, alreadySubmitted } = await submitDesktopDiagnosticReport(text);
  const project = await readProject(projectId);
  if (!project) throw new Error('项目不存在，无法保存反馈状态。');
  await writeJsonFileAtomically(receiptPath(project, runId), { feedbackId, runId, submittedAt });
  drafts.delete(draftId);
  return { runId, feedbackId, submittedAt, alreadySubmitted };
}

export const runFeedbackHandlers: Served<typeof runFeedbackChannels, Page> = {
  async prepareRunFeedback(projectId, conversationId, runId) {
    dropExpiredDrafts();
    const project = await readProject(projectId);
    if (!project) throw new Error('项目不存在，无法准备诊断信息。');
    const receipt = await readJsonFile(receiptPath(project, runId));
    if (isRecord(receipt)) {
      const nothing = { payloadBytes: 0, messageCount: 0, eventCount: 0 };
      return { runId, ...nothing, alreadySubmitted: true, feedbackId: String(receipt.feedbackId) };
    }
    const [messages, events] = await Promise.all([
      readConversation(projectId, conversationId),
      readRunEvents(projectId, runId),
    ]);
    const { app } = desktop;
    const report = buildReport({ runId, conversationId }, messages, events, [
      project.folderPath,
      projectStateRoot(projectId),
      app.getPath('userData'),
      app.getPath('home'),
    ]);
    const payloadBytes = Buffer.byteLength(textOfReport(report));
    const draftId = randomUUID();
    drafts.set(draftId, { projectId, runId, report, expiresAt: Date.now() + DRAFT_TTL_MS });
    return {
      draftId,
      runId,
      payloadBytes,
      messageCount: report.conversation.length,
      eventCount: events.length,
      alreadySubmitted: false,
    };
  },

  async submitRunFeedback(draftId, additionalInfo) {
    dropExpiredDrafts();
    const draft = drafts.get(draftId);
    if (!draft) throw new Error('诊断信息已过期，请重新点击反馈按钮。');
    if (additionalInfo !== undefined && typeof additionalInfo !== 'string') {
      throw new Error('补充说明格式无效。');
    }
    const note = additionalInfo?.trim() ?? '';
    if (note.length > MAX_ADDITIONAL_INFO_LENGTH) {
      throw new Error(`补充说明不能超过 ${MAX_ADDITIONAL_INFO_LENGTH} 个字符。`);
    }
    const { text } = createSanitizer([desktop.app.getPath('home')]);
    const report = note ? { ...draft.report, additionalInfo: text(note) } : draft.report;
    const json = textOfReport(report);
    // The author may press twice.
    return oneAnswer(`feedback ${draft.runId}`, () => upload(draftId, draft, json));
  },
};
