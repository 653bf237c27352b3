import type { ProjectRecord } from '../../../shared/records/project';
import type { SkillCreationResult } from '../../../shared/records/run';

/** A skill that the agent writes in a conversation. */
export interface SkillCreationDraft {
  readonly id: string;
  readonly projectId: string;
  readonly conversationId: string;
  /** The latest run that worked on it. */
  readonly runId: string;
  /** The folder that takes the package, inside the project. */
  readonly output: string;
  readonly token?: string;
  readonly installedId?: string;
}

export interface SkillDraftPlace {
  readonly project: ProjectRecord;
  readonly conversationId: string;
  readonly runId: string;
}

/** The skill that teaches the agent how a package is written. */
export const CREATE_SKILL = 'builtin/create-skill';

/** The draft that a run goes on with, or begins when it is asked to. */
export const prepareSkillCreation = async (
  _place: SkillDraftPlace,
  _isRequested: boolean,
): Promise<SkillCreationDraft | undefined> => undefined;

/** What the agent reads below the author's words. */
export const skillDraftContext = ({ output }: SkillCreationDraft): string =>
  [
    '[客户端技能创建上下文]',
    `本轮技能草稿目录：${output}`,
    '仅将本次技能包写入此目录（skill.json、SKILL.md 和必要资源）；已有文件可继续修改。不要写入用户技能安装目录或声称安装完成。完成后由客户端校验并请求用户确认安装。',
  ].join('\n');

/** Makes what the run has written ready to be installed. */
export const finishSkillCreation = async (
  { id }: SkillCreationDraft,
  _runId: string,
  _isCancelled: () => boolean,
): Promise<SkillCreationResult> => ({ draftId: id });
