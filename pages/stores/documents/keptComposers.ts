import {
  conversationKey,
  conversationOfKey,
  isKeyOfProject,
} from '../../../shared/conversationKey';
import { isCloudId } from '../../../shared/isCloudId';
import { parseJson } from '../../../shared/jsonValues';
import type { KeptDraft } from '../../../shared/records/draft';
import { bridge } from '../../bridge/bridge';
import { forgetDraftOf } from '../messages/sentDraft';
import { type Answering, keepAnswering, recallAnswering, useAnswerStore } from '../questionAnswers';
import { useQueuedEdits } from '../queuedEdits';
import { unsentIn, useWorkspaceStore } from '../workspaceStore';
import { runsAtWork } from './agentAtWork';

type Words = Pick<KeptDraft, 'text' | 'references'>;

const NO_WORDS: Words = { text: '' };

function isSame(a: Words, b: Words): boolean {
  const [one = [], other = []] = [a.references, b.references];
  return (
    a.text === b.text &&
    one.length === other.length &&
    one.every((reference, at) => reference === other[at])
  );
}

/** Lets the host keep the words of a kind, by the key of their conversation. */
function keeping(
  kind: 'composer' | 'answers' | 'edits',
  wordsNow: () => readonly (readonly [key: string, words: Words])[],
) {
  /** What the host holds. */
  const kept = new Map<string, Words>();
  const forget = (key: string) => bridge.forgetDraft(conversationOfKey(key).projectId, kind, key);
  return {
    /** What was sent or deleted is let go. */
    async keep(): Promise<void> {
      await Promise.all(
        wordsNow().map(async ([key, words]) => {
          const before = kept.get(key) ?? NO_WORDS;
          if (isSame(words, before)) return;
          kept.set(key, words);
          const { projectId } = conversationOfKey(key);
          await (isSame(words, NO_WORDS)
            ? forget(key)
            : bridge.keepDraft(projectId, { kind, name: key, ...words })
          ).catch(() => kept.set(key, before));
        }),
      );
    },
    /** What the page or the host left when it ended. */
    async recall(projectId: string): Promise<readonly KeptDraft[]> {
      // Of a work that was listed late, or anew, this page has handed over some words itself.
      const own = new Set(kept.keys());
      const read = await bridge.readDrafts(projectId, kind);
      const drafts = read.filter(({ name }) => !own.has(name));
      for (const { name, text, references } of drafts) kept.set(name, { text, references });
      return drafts;
    },
    forgetProject(projectId: string): void {
      for (const key of kept.keys()) {
        if (!isKeyOfProject(key, projectId)) continue;
        kept.delete(key);
        // A work in the cloud leaves nothing behind that would go with it.
        if (isCloudId(projectId)) void forget(key).catch(() => {});
      }
    },
  };
}

const composers = keeping('composer', () =>
  Object.entries(useWorkspaceStore.getState().conversationComposerStateByKey).map(
    ([key, composer]) => {
      const { instruction: text, externalReferences: references } = unsentIn(composer);
      return [key, { text, references }];
    },
  ),
);
const answers = keeping('answers', () =>
  Object.entries(useAnswerStore.getState()).map(([key, answering]) => [
    key,
    { text: answering ? JSON.stringify(answering) : '' },
  ]),
);
const edits = keeping('edits', () =>
  Object.entries(useQueuedEdits.getState()).map(([key, text = '']) => [key, { text }]),
);
const recalled = new Map<string, Promise<void>>();

/** Keeps what stands in the composers, in the questions that take their place, and in waiting messages. */
export async function keepComposers(): Promise<void> {
  await Promise.all([composers.keep(), answers.keep(), edits.keep()]);
}

/** The conversations in which a run goes on that may still wait for answers. */
async function conversationsAtWork(): Promise<ReadonlySet<string>> {
  const runs = await runsAtWork();
  return new Set(runs.map((run) => conversationKey(run.projectId, run.conversationId)));
}

async function recallAnswers(projectId: string): Promise<void> {
  const drafts = await answers.recall(projectId);
  if (drafts.length === 0) return;
  const atWork = await conversationsAtWork().catch(() => new Set());
  for (const { name, text } of drafts) {
    if (useAnswerStore.getState()[name]) continue;
    keepAnswering(name, parseJson(text) as Answering);
    // The cloud tells when the conversation is opened.
    if (!atWork.has(name) && !isCloudId(projectId)) recallAnswering(name);
  }
}

async function forgetSentDrafts(): Promise<void> {
  const { messages } = await bridge.conversationQueueCommand({ type: 'list' });
  messages.forEach(forgetDraftOf);
}

/** Puts back what stood in the composers of a project when the page or the host ended. */
async function recall(projectId: string): Promise<void> {
  const drafts = await composers.recall(projectId);
  useWorkspaceStore.getState().recallInstructions(drafts);
  if (drafts.length > 0) void forgetSentDrafts().catch(() => {});
  const edited = await edits.recall(projectId);
  useQueuedEdits.setState(Object.fromEntries(edited.map(({ name, text }) => [name, text])));
  await recallAnswers(projectId);
}

/** Does so once for each project; whoever asks meanwhile waits as well. */
export async function recallComposers(projectIds: readonly string[]): Promise<void> {
  const recalls = projectIds.map((id) => {
    const recalling = recalled.get(id) ?? recall(id);
    recalled.set(id, recalling);
    return recalling.catch(() => recalled.delete(id));
  });
  await Promise.all(recalls);
}

const withoutProject = <T>(words: Readonly<Record<string, T>>, projectId: string) =>
  Object.fromEntries(Object.entries(words).filter(([key]) => !isKeyOfProject(key, projectId)));

/** With a project go the composers of its conversations: another one may get its id. */
export function forgetComposers(projectId: string): void {
  composers.forgetProject(projectId);
  answers.forgetProject(projectId);
  edits.forgetProject(projectId);
  const { conversationComposerStateByKey: states } = useWorkspaceStore.getState();
  useWorkspaceStore.setState({ conversationComposerStateByKey: withoutProject(states, projectId) });
  useAnswerStore.setState(withoutProject(useAnswerStore.getState(), projectId), true);
  useQueuedEdits.setState(withoutProject(useQueuedEdits.getState(), projectId), true);
}
