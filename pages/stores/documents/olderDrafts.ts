import { conversationOfKey } from '../../../shared/conversationKey';
import { isRecord } from '../../../shared/jsonValues';
import type { KeptDraft } from '../../../shared/records/draft';
import { bridge } from '../../bridge/bridge';
import { entryKeys, readJsonEntry, removeEntry } from '../pageStorage';

// Earlier versions kept the author's unsaved words in page storage.

/** The entry with the composers of all conversations. */
export const OLDER_COMPOSERS = 'quenda:workspace';
/** Followed by the id of a project, a colon and the path of a document. */
const OLDER_DOCUMENT = 'inkloom.draft:';

interface OlderDraft {
  readonly projectId: string;
  readonly draft: KeptDraft;
}

function documentDraft(entry: string): OlderDraft[] {
  const [, projectId = '', name = ''] =
    /^(.*?):(.*)$/s.exec(entry.slice(OLDER_DOCUMENT.length)) ?? [];
  const kept = readJsonEntry(entry);
  if (!isRecord(kept) || typeof kept.text !== 'string') return [];
  const { text, startedFrom } = kept;
  return [{ projectId, draft: { kind: 'document', name, text, startedFrom: String(startedFrom) } }];
}

function composerDrafts(): OlderDraft[] {
  const entry = readJsonEntry(OLDER_COMPOSERS);
  const state = isRecord(entry) && isRecord(entry.state) ? entry.state : {};
  const { conversationComposerStateByKey: states } = state;
  return Object.entries(isRecord(states) ? states : {}).flatMap(([name, composer]) => {
    const text = isRecord(composer) ? composer.instruction : undefined;
    if (typeof text !== 'string' || !text) return [];
    return [
      { projectId: conversationOfKey(name).projectId, draft: { kind: 'composer', name, text } },
    ];
  });
}

/** Hands them over to the host, once. An entry stays until all of it has arrived. */
export async function moveOlderDrafts(projectIds: readonly string[]): Promise<void> {
  const hand = async ({ projectId, draft }: OlderDraft) => {
    // Those of a work that is gone have no place to go.
    if (!projectIds.includes(projectId)) return;
    const kept = await bridge.readDrafts(projectId, draft.kind);
    // After a crash page storage may hold again what was handed over before.
    if (!kept.some(({ name }) => name === draft.name)) await bridge.keepDraft(projectId, draft);
  };
  const move = async (entry: string, drafts: readonly OlderDraft[]) => {
    await Promise.all(drafts.map(hand));
    removeEntry(entry);
  };
  const documents = entryKeys().filter((entry) => entry.startsWith(OLDER_DOCUMENT));
  await Promise.allSettled([
    move(OLDER_COMPOSERS, composerDrafts()),
    ...documents.map((entry) => move(entry, documentDraft(entry))),
  ]);
}
