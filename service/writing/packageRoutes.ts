import { buffer } from 'node:stream/consumers';
import { Hono } from 'hono';
import { ZipFile } from 'yazl';
import { textsOf } from '../../shared/jsonValues';
import type { ConversationMessage, ConversationRecord } from '../../shared/records/conversation';
import { refuse } from '../refusal';
import { readRecord } from '../requestRecord';
import { requireSession, type SignedIn } from '../sessions';
import type { Store } from '../store';
import {
  bytesOf,
  type CloudFile,
  type CloudWork,
  replyOf,
  type StoredRun,
  type Works,
} from './works';

/** What was said in a run, as a conversation on the author's machine keeps it. */
const messagesOf = (stored: StoredRun): readonly ConversationMessage[] => {
  const { run } = stored;
  return [
    {
      type: 'message',
      id: `${run.id}-user`,
      role: 'user',
      createdAt: run.created_at,
      content: run.prompt,
    },
    {
      type: 'message',
      id: run.id,
      role: 'assistant',
      createdAt: run.completed_at ?? run.created_at,
      content: [replyOf(stored), run.failure_message].filter(Boolean).join('\n\n'),
      ...(run.expert_name && { expertName: run.expert_name }),
    },
  ];
};

function stateOf({ id, name, scene, conversations, runs }: CloudWork) {
  const index = conversations.map(
    (each): ConversationRecord => ({
      id: each.id,
      projectId: id,
      title: each.name,
      createdAt: each.createdAt,
      updatedAt: each.updatedAt,
      status: 'idle',
    }),
  );
  const logs = conversations.map((conversation) => {
    const messages = runs
      .filter(({ conversationId }) => conversationId === conversation.id)
      .flatMap(messagesOf);
    const lines = messages.map((message) => `${JSON.stringify(message)}\n`);
    return [`conversations/${conversation.id}.jsonl`, lines.join('')] as const;
  });
  return {
    'project.json': JSON.stringify({ id, name, scene }),
    'conversations/index.json': JSON.stringify(index),
    ...Object.fromEntries(logs),
  };
}

async function packWork(work: CloudWork): Promise<Buffer> {
  const zip = new ZipFile();
  const add = (path: string, file: CloudFile) => zip.addBuffer(bytesOf(file), path);
  add(
    'manifest.json',
    JSON.stringify({ format: 'inkloom-project', origin: { projectName: work.name } }),
  );
  for (const [path, file] of Object.entries(work.revision.files)) add(`files/${path}`, file);
  for (const [path, text] of Object.entries(stateOf(work))) add(`state/${path}`, text);
  zip.end();
  return buffer(zip.outputStream);
}

/** An author's works, to be taken once to a machine that has none. */
export const projectPackageRoutes = (store: Store, works: Works) =>
  new Hono<SignedIn>()
    .use(requireSession(store))
    .get('/cloud-projects', (c) => {
      const { user, hasTakenWorks: alreadySynced = false } = c.var.account;
      const projects = works.worksOf(user.id).map(({ id, name }) => ({ id, name, syncable: true }));
      return c.json({ syncEnabled: true, alreadySynced, projects });
    })
    .post('/project-package', async (c) => {
      const { projectId } = await readRecord(c);
      const work = works.worksOf(c.var.account.user.id).find(({ id }) => id === projectId);
      if (!work) throw refuse(404, '没有这个项目。');
      const bytes = new Uint8Array(await packWork(work));
      return c.body(bytes, 200, { 'Content-Type': 'application/zip' });
    })
    .post('/confirm-sync', async (c) => {
      const { id: owner } = c.var.account.user;
      const ids = textsOf((await readRecord(c)).projectIds);
      if (!works.worksOf(owner).some(({ id }) => ids.includes(id)))
        throw refuse(404, '没有这个项目。');
      c.var.account.hasTakenWorks = true;
      store.save();
      return c.body(null, 204);
    });
