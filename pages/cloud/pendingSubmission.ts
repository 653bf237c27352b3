import { isRecord, parseJson } from '../../shared/jsonValues';
import type { CloudProjectSnapshot } from './cloudRecords';

/** A run as it is handed to the service. */
export interface CloudRunSubmission {
  readonly projectId: string;
  readonly conversationId: string;
  /** Whatever bears it is the same run, however often it is sent. */
  readonly key: string;
  readonly prompt: string;
  readonly agentAlias?: string;
  readonly modelAlias?: string;
  readonly imageModelAlias?: string;
  readonly expertId: string | null;
}

interface Pending {
  readonly submission: CloudRunSubmission;
  /** The service has been asked since, and knows nothing of it. */
  readonly isUnseen?: boolean;
}

export const pendingKey = (owner: string, projectId: string, conversationId: string): string =>
  `inkloom:cloud-pending:${owner}:${projectId}:${conversationId}`;

function read(key: string): Pending | undefined {
  const value = parseJson(sessionStorage.getItem(key) ?? '');
  return isRecord(value) && isRecord(value.submission) ? (value as unknown as Pending) : undefined;
}

const write = (key: string, pending: Pending) =>
  sessionStorage.setItem(key, JSON.stringify(pending));

const withoutKey = ({ key: _, ...rest }: CloudRunSubmission) =>
  JSON.stringify(Object.entries(rest).sort());

/**
 * What is to be sent now. Where the answer to an earlier submission was lost, the same message goes out
 * under its first key, so that it cannot become two runs; another one waits until that is settled.
 */
export function prepareSubmission(key: string, wanted: CloudRunSubmission): CloudRunSubmission {
  const pending = read(key);
  const isSame = pending && withoutKey(pending.submission) === withoutKey(wanted);
  if (pending && !isSame && !pending.isUnseen) {
    throw new Error('上次提交结果未知，请先原样重试该消息，或重新打开对话确认云端状态');
  }
  const submission = isSame ? pending.submission : wanted;
  write(key, { submission });
  return submission;
}

export const forgetSubmission = (key: string): void => sessionStorage.removeItem(key);

/** Submissions of this page that are on their way. */
const underWay = new Set<string>();

export async function whileUnderWay<T>(key: string, submit: () => Promise<T>): Promise<T> {
  underWay.add(key);
  try {
    return await submit();
  } finally {
    underWay.delete(key);
  }
}

/** A message may have reached the service, and its answer never came. */
export const isAnswerLost = (key: string): boolean => !underWay.has(key) && read(key) !== undefined;

/** The service, asked after the answer was lost, shows the run or does not know of it. */
export function settleLostAnswer(key: string, { runs }: CloudProjectSnapshot): void {
  const pending = read(key);
  if (!pending || underWay.has(key)) return;
  if (runs.some((run) => run.key === pending.submission.key)) forgetSubmission(key);
  else write(key, { ...pending, isUnseen: true });
}
