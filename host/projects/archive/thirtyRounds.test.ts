import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { writeDocuments } from '../../../e2e/sampleWorks';
import type { ProjectRecord } from '../../../shared/records/project';
import { applyPendingProjectSiteUpdate, updateProjectSite } from '../../agent/tools/siteTools';
import { createProject } from '../newProject';
import { refreshProjectDomain, rescanProjectDomain } from './archive';
import { readProjectDomain } from './archiveFile';
import { buildArchiveAuditHint } from './auditHint';

const ROLES = '/archive/characters/roles';
const ROUNDS = 30;

type Call = Parameters<typeof updateProjectSite>[2];

/** A work that grows: its author writes by hand, its agent reports, and both now and then are wrong. */
async function startWork() {
  const project = await createProject({ name: '长河' });
  const write = (path: string, text: string) =>
    writeDocuments(project.folderPath, { [path]: text });
  await write('剧情库/卷1.md', '# 卷1 · 卷纲\n');
  await write('正文/第1章.md', '雾。');
  await write('人物库/索引.md', '# 角色库\n## 主角：洛恩\n');
  await write('人物库/洛恩.md', '# 洛恩\n## 童年\n## 高光时刻\n');
  await refreshProjectDomain(project.id);
  return { project, write };
}

async function report({ id }: ProjectRecord, ...calls: readonly Call[]): Promise<string[]> {
  const runId = randomUUID();
  const answers: string[] = [];
  for (const call of calls) {
    const { message } = await updateProjectSite(id, runId, call).catch((error: Error) => error);
    answers.push(message);
  }
  await applyPendingProjectSiteUpdate(id, runId, '写好了。');
  return answers;
}

test('thirty rounds of reports and an author who writes on leave a right archive', async () => {
  const { project, write } = await startWork();
  const archive = async () => (await readProjectDomain(project.id)).domain?.archive;
  // By the name in the documents: what the archive calls the person, and knows beyond them.
  const people = new Map([['洛恩', { name: '洛恩', kind: 'lead', arc: undefined as unknown }]]);
  const goals = new Map<string, string>();
  let chapters = 1;

  const check = async (when: string) => {
    const { characters, plot, manuscript } = (await archive()) ?? {};
    const roles = characters?.roles?.map(({ name, kind, arc }) => ({ name, kind, arc }));
    const byName = (a: { name: string }, b: { name: string }) => (a.name < b.name ? -1 : 1);
    expect(roles?.sort(byName), when).toEqual([...people.values()].sort(byName));
    const names = [...people.values()].map(({ name }) => name);
    for (const { target } of characters?.roles?.flatMap(({ relations = [] }) => relations) ?? []) {
      expect(names, when).toContain(target);
    }
    expect(names, when).toEqual(
      expect.arrayContaining([...(characters?.factions?.[0]?.members ?? [])]),
    );
    const graph = characters?.graph?.radial.nodes.map(({ id }) => id);
    expect(graph?.sort(), when).toEqual(names.sort());
    expect(manuscript?.chapterIndex?.length, when).toBe(chapters);
    expect(manuscript?.chapter, when).toMatchObject({ number: chapters, title: '' });
    const told = plot?.volumes?.flatMap(({ title = '', goal }) => (goal ? [[title, goal]] : []));
    expect(new Map(told as [string, string][]), when).toEqual(goals);
  };

  await report(project, {
    characters: { factions: [{ key: 'bridge', label: '守桥人', members: ['洛恩'] }] },
  });
  for (let round = 1; round <= ROUNDS; round += 1) {
    // The author writes a chapter, and a person or a volume now and then.
    chapters += 1;
    await write(`正文/第${chapters}章.md`, '雾。'.repeat(round));
    const newcomer = `新人${round}`;
    if (round % 3 === 0) await write(`人物库/${newcomer}.md`, `# ${newcomer}\n## 童年\n## 雨夜\n`);
    if (round % 10 === 0) await write(`剧情库/卷${round}.md`, `# 卷${round} · 卷纲\n`);
    if (round === 15) await write('剧情库/卷0.md', '# 卷0 · 卷纲\n');

    // The prompt may name whom the archive lacks, and nobody else.
    const { domain } = await readProjectDomain(project.id);
    const hint = await buildArchiveAuditHint(domain, project.folderPath);
    const missing = /档案缺少：([^；。]*)/.exec(hint)?.[1]?.split('、') ?? [];
    expect(round % 3 === 0 ? [newcomer] : []).toEqual(expect.arrayContaining(missing));
    const known = [...people.values()];
    const one = known[round % known.length] ?? known[0];
    if (!one) throw new Error('nobody');
    if (round % 3 === 0) {
      const relations = [{ target: one.name, type: '旧识' }];
      const value = { name: newcomer, kind: 'support', relations };
      const add = { edits: [{ path: ROLES, op: 'append', value }] };
      await report(project, add, add);
      people.set(newcomer, { name: newcomer, kind: 'support', arc: undefined });
    }

    const reports: Readonly<Record<string, () => Promise<void>>> = {
      async 'a change that contradicts the last one'() {
        one.arc = `弧${round}`;
        // Which part the lead plays is for the documents to say.
        if (one.kind !== 'lead') one.kind = one.kind === 'support' ? 'villain' : 'support';
        const value = { arc: one.arc, kind: one.kind };
        await report(project, { edits: [{ path: `${ROLES}[${one.name}]`, value }] });
      },
      async 'a list that forgets everybody'() {
        const answers = await report(project, { characters: { roles: [{ name: '新郎中' }] } });
        expect(answers).toEqual([expect.stringContaining('漏掉了已有的 ')]);
      },
      async 'another name'() {
        const value = { name: `${one.name}改` };
        await report(project, { edits: [{ path: `${ROLES}[${one.name}]`, value }] });
        one.name = value.name;
      },
      async 'a wrong word, and a row without a name'() {
        const wrong = { edits: [{ path: `${ROLES}[${one.name}]/kind`, value: '主角' }] };
        const nameless = { edits: [{ path: ROLES, op: 'append', value: { kind: 'lead' } }] };
        expect(await report(project, wrong, nameless)).toEqual([
          expect.stringContaining('lead、support'),
          expect.stringContaining('name'),
        ]);
      },
      async 'the same people again, in another order'() {
        const roles = [...people.values()].map(({ name }) => ({ name })).reverse();
        await report(project, { characters: { roles } }, { characters: { roles } });
      },
      async 'the goal of a volume'() {
        const volumes = (await archive())?.plot?.volumes ?? [];
        const { id = '', title = '' } = volumes[round % volumes.length] ?? {};
        const path = `/archive/plot/volumes[${id}]/goal`;
        await report(project, { edits: [{ path, value: `目标${round}` }] });
        goals.set(title, `目标${round}`);
      },
      async 'a chapter that does not exist'() {
        const chapter = { number: 99, title: '乱写', status: 'writing' };
        await report(project, { manuscript: { chapter } });
      },
    };
    const kinds = Object.values(reports);
    await kinds[round % kinds.length]?.();
    // Every update reads the chapters anew.
    await report(project, { todos: [{ label: '写下一章' }] });
    await check(`round ${round}`);
  }
  for (const scan of ['first', 'second']) {
    await rescanProjectDomain(project.id);
    await check(`after the ${scan} rescan`);
  }
});
