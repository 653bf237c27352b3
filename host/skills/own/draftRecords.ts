import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { inTurn } from '../../../shared/inTurn';
import { isRecord, parseJson } from '../../../shared/jsonValues';
import { ifPresent } from '../../disk/existence';
import { writeJsonFileAtomically } from '../../disk/jsonFiles';
import { checkedId, isUserSkillId, userSkillsRoot } from './userSkillIndex';

/** A skill that the agent writes in a conversation. */
export interface SkillCreationDraft {
  readonly id: string;
  readonly projectId: string;
  readonly conversationId: string;
  /** The latest run that worked on it. */
  readonly runId: string;
  /** The folder that takes the package, inside the project. */
  readonly output: string;
  /** The preview of what was written last. */
  readonly token?: string;
  /** How the folder was when a reply last told of it. */
  readonly told?: string;
  /** How a run has left it that came to no good end: nobody has asked for such a skill. */
  readonly unfinished?: string;
  /** The skill that it was installed as. */
  readonly installedId?: string;
}

const draftsFolder = () => join(userSkillsRoot(), 'drafts');

const contextPath = (id: string) => join(draftsFolder(), checkedId(id), 'context.json');

export async function readDraft(id: string): Promise<SkillCreationDraft> {
  const draft = parseJson(await readFile(contextPath(id), 'utf8'));
  if (!isRecord(draft) || draft.id !== id) throw new Error('技能草稿记录损坏。');
  return draft as unknown as SkillCreationDraft;
}

export const writeDraft = (draft: SkillCreationDraft): Promise<void> =>
  writeJsonFileAtomically(contextPath(draft.id), draft);

/** Runs and installations change one draft: none may bring back what another has taken from it. */
export const changeDraft = (
  id: string,
  change: (draft: SkillCreationDraft) => SkillCreationDraft,
): Promise<SkillCreationDraft> =>
  inTurn(contextPath(id), async () => {
    const changed = change(await readDraft(id));
    await writeDraft(changed);
    return changed;
  });

export const listDraftIds = async (): Promise<string[]> =>
  ((await ifPresent(readdir(draftsFolder()))) ?? []).filter(isUserSkillId);
