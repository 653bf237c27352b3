import { randomUUID } from 'node:crypto';
import { type Context, Hono } from 'hono';
import { imageMimeType } from '../../shared/imageTypes';
import { textOf, textsOf } from '../../shared/jsonValues';
import { inNameOrder } from '../../shared/sorting';
import { experts } from '../feeds/experts';
import { refuse } from '../refusal';
import { readRecord } from '../requestRecord';
import { requireSession, type SignedIn } from '../sessions';
import type { Store } from '../store';
import { activeGoalOf, hearGoal, settleGoal } from './goals';
import { publishRecords } from './records';
import type { Runner } from './runner';
import { bytesOf, type CloudWork, finishedRun, type Works } from './works';

const nameOf = (value: unknown): string => {
  const name = textOf(value)?.trim().slice(0, 200);
  if (!name) throw refuse(422, '名称不能为空。');
  return name;
};

const describe = ({ id, name, scene, createdAt }: CloudWork) => ({ id, name, scene, createdAt });

/** In each folder the folders first, and then by name: the workbench shows files as they come. */
const placeOf = (path: string) =>
  path.replace(/([^/]+)(\/?)/g, (_, name, end) => `${end ? 'a' : 'b'}${name}${end}`);

/** The work with the runs of one conversation. */
async function snapshotOf(work: CloudWork, conversationId: string | undefined, runner: Runner) {
  const records = await publishRecords(work);
  const { name, scene, revision, conversations } = work;
  const shown = work.runs.filter((stored) => stored.conversationId === conversationId);
  const active = work.runs.find(({ run }) => run.status === 'running');
  const conversation = conversations.find(({ id }) => id === conversationId);
  const artifacts = inNameOrder(Object.entries({ ...revision.files, ...records }), ([path]) =>
    placeOf(path),
  ).map(([path, file]) => ({ path, bytes: bytesOf(file).length }));
  return {
    project: { name, scene, revision: { id: revision.id, artifacts } },
    runs: shown.map(({ run }) => run),
    events: shown.flatMap(({ events }) => events),
    eventsTruncated: false,
    pendingAsk: active ? runner.questionOf(active.run.id) : null,
    goal: (conversation && activeGoalOf(conversation)) ?? null,
    usage: shown.map(({ run, points }) => ({ run_id: run.id, charged_points: points })),
    projectActiveRun: active ? { id: active.run.id, conversation_id: active.conversationId } : null,
  };
}

/** Works that live on the service, and the runs that write in them. */
export function writingRoutes(store: Store, works: Works, runner: Runner) {
  type Asked = Context<SignedIn>;
  const ownWorks = (c: Asked) => works.worksOf(c.var.account.user.id);
  const workOf = (c: Asked, id = c.req.param('id')): CloudWork => {
    const work = ownWorks(c).find((candidate) => candidate.id === id);
    if (!work) throw refuse(404, '云项目不存在，可能已被删除。');
    return work;
  };
  /** Only its author may touch a run. */
  const runOf = (c: Asked): string => {
    const id = c.req.param('id');
    const isOwn = ownWorks(c).some(({ runs }) => runs.some(({ run }) => run.id === id));
    if (!id || !isOwn) throw refuse(404, '云任务不存在。');
    return id;
  };
  const conversationOf = ({ conversations }: CloudWork, id: unknown) => {
    const conversation = conversations.find((candidate) => candidate.id === id);
    if (!conversation) throw refuse(404, '云端对话不存在，可能已被删除。');
    return conversation;
  };
  const saved = (c: Asked, work: CloudWork) => {
    works.save(work);
    return c.body(null, 204);
  };

  return new Hono<SignedIn>()
    .use(requireSession(store))
    .get('/projects', (c) => c.json({ projects: ownWorks(c).map(describe) }))
    .post('/projects', async (c) => {
      const { name, scene, key } = await readRecord(c);
      const known = ownWorks(c).find((work) => key && work.key === key);
      if (known) return c.json(describe(known));
      const work: CloudWork = {
        id: randomUUID(),
        owner: c.var.account.user.id,
        ...(textOf(key) && { key: String(key) }),
        name: nameOf(name),
        scene: scene === 'short-drama' ? 'short-drama' : 'novel',
        createdAt: new Date().toISOString(),
        revision: { id: randomUUID(), files: { 'README.md': `# ${nameOf(name)}\n` } },
        conversations: [],
        runs: [],
      };
      works.add(work);
      return c.json(describe(work));
    })
    .get('/projects/:id', async (c) =>
      c.json(await snapshotOf(workOf(c), c.req.query('conversation'), runner)),
    )
    .patch('/projects/:id', async (c) => {
      const work = workOf(c);
      work.name = nameOf((await readRecord(c)).name);
      return saved(c, work);
    })
    .delete('/projects/:id', (c) => {
      const work = workOf(c);
      for (const { run } of work.runs) runner.stop(run.id);
      works.remove(work);
      return c.body(null, 204);
    })

    .get('/projects/:id/conversations', (c) => {
      const { conversations, runs } = workOf(c);
      return c.json({
        conversations: conversations.map(({ goal: _, ...each }) => ({
          ...each,
          status: runs.findLast(({ conversationId }) => conversationId === each.id)?.run.status,
        })),
      });
    })
    .post('/projects/:id/conversations', async (c) => {
      const { name, key } = await readRecord(c);
      const work = workOf(c);
      const { conversations } = work;
      const id = textOf(key) ?? randomUUID();
      if (!conversations.some((each) => each.id === id)) {
        const createdAt = new Date().toISOString();
        conversations.unshift({ id, name: nameOf(name), createdAt, updatedAt: createdAt });
        works.save(work);
      }
      return c.json({ id });
    })
    .patch('/projects/:id/conversations', async (c) => {
      const { conversationId, name } = await readRecord(c);
      const work = workOf(c);
      conversationOf(work, conversationId).name = nameOf(name);
      return saved(c, work);
    })
    .delete('/projects/:id/conversations', async (c) => {
      const { conversationId, conversationIds } = await readRecord(c);
      const ids = new Set([...textsOf(conversationIds), ...textsOf([conversationId])]);
      const work = workOf(c);
      const { conversations, runs } = work;
      for (const { conversationId: id, run } of runs) if (ids.has(id)) runner.stop(run.id);
      const left = conversations.filter(({ id }) => !ids.has(id));
      conversations.splice(0, conversations.length, ...left);
      return saved(c, work);
    })

    .get('/artifacts', async (c) => {
      const { projectId, path = '', image, download } = c.req.query();
      const work = workOf(c, projectId);
      const files = { ...work.revision.files, ...(await publishRecords(work)) };
      const file = Object.hasOwn(files, path) ? files[path] : undefined;
      if (file === undefined) throw refuse(404, '云端没有这个文件，可能刚被改名或删除。');
      const isText = typeof file === 'string';
      if (!image && !download) return c.json({ content: isText ? file : null });
      const usualType = isText ? 'text/plain; charset=utf-8' : 'application/octet-stream';
      return c.body(new Uint8Array(bytesOf(file)), 200, {
        'Content-Type': imageMimeType(path) ?? usualType,
      });
    })

    .post('/runs', async (c) => {
      const { projectId, conversationId, key, prompt, expertId, agentAlias } = await readRecord(c);
      const work = workOf(c, String(projectId));
      const conversation = conversationOf(work, conversationId);
      if (!textOf(key) || !textOf(prompt)) throw refuse(422, '任务没有内容。');
      // The same key again is the same run.
      const known = work.runs.find(({ run }) => run.key === key);
      if (known) return c.json({ id: known.run.id });
      if (work.runs.some(({ run }) => run.status === 'running')) {
        throw refuse(409, '这个云项目正在执行另一个任务。');
      }
      conversation.updatedAt = new Date().toISOString();
      const update = hearGoal(conversation, String(prompt));
      if (update) {
        const run = finishedRun(String(key), String(prompt), '目标已完成。');
        work.runs.push({ conversationId: conversation.id, run, events: [], points: 0 });
        works.save(work);
        return c.json(update);
      }
      const { id } = runner.start(c.var.account, work, conversation, {
        key: String(key),
        prompt: String(prompt),
        expertName: experts.find(({ id }) => id === expertId)?.name ?? null,
        model: textOf(agentAlias),
      });
      return c.json({ id });
    })
    .post('/runs/:id/cancel', (c) => {
      runner.stop(runOf(c));
      return c.body(null, 204);
    })
    .post('/runs/:id/answer', async (c) => {
      const { requestId, answers } = await readRecord(c);
      return c.json({ accepted: runner.answer(runOf(c), String(requestId), answers) });
    })
    .post('/goals/:id/action', async (c) => {
      const { action } = await readRecord(c);
      for (const work of ownWorks(c)) {
        const pursuer = work.conversations.find(({ goal }) => goal?.id === c.req.param('id'));
        if (!pursuer) continue;
        const status = settleGoal(pursuer, action);
        works.save(work);
        return c.json({ status });
      }
      throw refuse(404, '目标不存在，可能已被删除。');
    });
}
