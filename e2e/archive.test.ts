import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { dramaDocuments, novelDocuments, writeDocuments } from './sampleWorks';
import { signIn } from './signIn';
import { startWorkbench, type Workbench } from './workbench';

let workbench: Workbench;
let outside: string;

const openFolder = async (name: string) => {
  // The picker chooses whatever this file names.
  writeFileSync(join(outside, 'chosen'), join(outside, name));
  return workbench.page.evaluate(async () => {
    const host = window.quenda;
    const project = await host?.openProjectFolder();
    if (!host || !project) throw new Error('nothing was opened');
    const told = new Promise((resolve) => host.onProjectDomainUpdated(resolve));
    await host.refreshProjectDomain(project.id);
    return { project, told: await told, ...(await host.getProjectDomain(project.id)) };
  });
};

beforeAll(async () => {
  outside = mkdtempSync(join(tmpdir(), 'inkloom-works-'));
  await writeDocuments(join(outside, '雾渡长河'), novelDocuments(200));
  await writeDocuments(join(outside, '夜班电梯'), dramaDocuments);
  const picker = join(outside, 'picker');
  writeFileSync(picker, `#!/bin/sh\ncat '${outside}/chosen'\n`, { mode: 0o755 });
  workbench = await startWorkbench({
    env: { INKLOOM_PICKER: picker, INKLOOM_SERVICE_CONTROL: '1' },
  });
});
afterAll(async () => {
  await workbench?.stop();
  rmSync(outside, { recursive: true, force: true, maxRetries: 10 });
});

test('a novel that was opened fills every page of its archive', async () => {
  const { project, told, domain } = await openFolder('雾渡长河');
  expect(told).toEqual({ projectId: project.id });
  expect(domain).toMatchObject({
    template: 'novel',
    archive: {
      profile: { name: '雾渡长河', genre: '玄幻 · 群像' },
      settings: { rules: [{ title: '河的规矩', subrules: { length: 2 } }] },
      characters: { roles: { length: 4 } },
      plot: { volumes: [{ acts: { length: 2 }, foreshadows: { length: 2 } }, { title: '卷2' }] },
      manuscript: { chapter: { number: 200 }, chapterIndex: { length: 200 } },
    },
  });
});

test('a short drama that was opened is read by the roles of its files', async () => {
  const { domain } = await openFolder('夜班电梯');
  expect(domain).toMatchObject({
    template: 'short-drama',
    archive: {
      profile: { name: '夜班电梯', genre: '短剧' },
      settings: { rules: { length: 2 } },
      characters: { roles: [{ name: '林晚' }, { name: '周浔' }] },
    },
  });
});

/** Lets the real agent program work on a message, with a model that says and calls what is written. */
async function runAgent(projectId: string, steps: readonly unknown[]) {
  const { page } = workbench;
  const service = await page.evaluate(() => window.inkloomAccountHost?.siteBaseUrl);
  await fetch(`${service}/__control/script`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ steps }),
  });
  return page.evaluate(async (id) => {
    const host = window.quenda;
    if (!host) throw new Error('no bridge');
    let updates = 0;
    const stopListening = host.onProjectDomainUpdated(() => {
      updates += 1;
    });
    const input = {
      projectId: id,
      conversationId: (await host.createConversation(id)).id,
      clientRunId: crypto.randomUUID(),
      instruction: '把薇拉写进第一章',
      language: 'zh-CN',
      imageGenerationEnabled: false,
      skillNames: [],
      references: [],
      outputKind: 'assistant-response',
    };
    const reply = await host.startAgentRun(input).then(
      ({ content }) => content,
      (error) => `failed: ${error.message}`,
    );
    stopListening();
    return { reply, updates, domain: (await host.getProjectDomain(id)).domain };
  }, projectId);
}

test('the agent changes what it names in the archive, and a run that fails changes nothing', async () => {
  await signIn(workbench);
  const { project, domain: before } = await openFolder('雾渡长河');
  const update = {
    name: 'mcp__inkloom__inkloom_project_site_update',
    arguments: {
      edits: [
        { path: '/archive/characters/roles[薇拉]/status', value: 'canon' },
        { path: '/archive/plot/lines', op: 'append', value: { volumeId: 'vol1', name: '摆渡人' } },
      ],
      todos: [{ label: '写薇拉的第二次出场', scope: 'short' }],
    },
  };
  const failed = await runAgent(project.id, [{ tools: [update] }, { error: '算力不足' }]);
  expect(failed).toEqual({
    reply: expect.stringContaining('算力不足'),
    updates: 0,
    domain: before,
  });

  const done = await runAgent(project.id, [{ tools: [update] }, { text: '写好了。' }]);
  const { characters, plot, ...others } = before?.archive ?? {};
  expect(done).toEqual({
    reply: '写好了。',
    updates: 1,
    domain: {
      ...before,
      updatedAt: expect.any(String),
      todos: update.arguments.todos,
      archive: {
        ...others,
        plot: { ...plot, lines: [{ volumeId: 'vol1', name: '摆渡人' }] },
        characters: {
          roles: characters?.roles?.map((role) =>
            role.name === '薇拉' ? { ...role, status: 'canon' } : role,
          ),
          palette: expect.any(Array),
          graph: expect.any(Object),
        },
      },
    },
  });
});
