import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { dramaDocuments, novelDocuments, writeDocuments } from './sampleWorks';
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
  workbench = await startWorkbench({ env: { INKLOOM_PICKER: picker } });
});
afterAll(async () => {
  await workbench?.stop();
  rmSync(outside, { recursive: true, force: true });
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
