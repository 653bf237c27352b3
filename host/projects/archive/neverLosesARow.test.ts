import { rename, rm, writeFile } from 'node:fs/promises';
import { expect, test, vi } from 'vitest';
import { writeDocuments } from '../../../e2e/sampleWorks';
import { isRecord, type JsonRecord, listOf } from '../../../shared/jsonValues';
import type { ProjectRecord } from '../../../shared/records/project';
import { createProject } from '../newProject';
import {
  applyProjectSiteUpdateFromRun,
  refreshProjectDomain,
  rescanProjectDomain,
} from './archive';
import { domainFilePath, readProjectDomain } from './archiveFile';
import { resolveProjectSitePath } from './archivePaths';

const PROJECTS = 10;
const HISTORIES_OF_EACH = 20;
const ROUNDS = 4;

/** Files whose next write is cut short. */
const doomed = new Set<string>();

vi.mock('../../disk/replaceFile', () => ({
  replaceFile: async (path: string, text: string, { temporary }: { temporary: string }) => {
    const isCut = doomed.delete(path);
    await writeFile(temporary, isCut ? text.slice(0, text.length / 2) : text);
    if (isCut) throw new Error('The power is gone.');
    await rename(temporary, path);
  },
}));

// The documents stay the same all along, so reading them once is enough.
vi.mock('./skeleton', async (load) => {
  const skeleton = await load<typeof import('./skeleton')>();
  let built: ReturnType<typeof skeleton.buildProjectSiteBase> | undefined;
  return {
    ...skeleton,
    buildProjectSiteBase: (project: ProjectRecord) => {
      built ??= skeleton.buildProjectSiteBase(project);
      return built;
    },
  };
});

const PEOPLE = ['洛恩', '薇拉', '卡恩'];
const ROLES = '/archive/characters/roles';
const LISTS = [
  '/archive/plot/lines',
  '/archive/plot/foreshadows',
  '/archive/settings/map/regions',
  '/archive/characters/factions',
];

/** One history of a project, the same for every run of its seed. */
function startHistory(projectId: string, seed: number) {
  let state = seed;
  const random = (below: number): number => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return Math.floor((state / 2 ** 32) * below);
  };
  // What the archive must hold at the end, as far as the writer was told that it is stored.
  const rows = new Map<string, string>();
  const inventedPeople = new Set<string>();
  const values = new Map<string, unknown>();
  let count = 0;
  const newName = () => `新${++count}`;

  const report = async (call: JsonRecord, whenStored = () => {}) => {
    const { updated } = await applyProjectSiteUpdateFromRun(projectId, '', [call]);
    if (updated) whenStored();
  };
  const setValue = (path: string, value: unknown) =>
    report({ edits: [{ path, value }] }, () => values.set(path, value));

  const steps: readonly (() => Promise<void>)[] = [
    () => rescanProjectDomain(projectId),
    () => refreshProjectDomain(projectId),
    () => {
      const name = newName();
      const path = LISTS[random(LISTS.length)] ?? '';
      const value = { id: name, key: name, volumeId: 'vol1', name, title: name };
      return report({ edits: [{ path, op: 'append', value }] }, () => rows.set(name, path));
    },
    async () => {
      const [name, list] = [...rows][random(rows.size)] ?? [];
      if (!name) return;
      const edits = [{ path: `${list}[${name}]`, op: 'delete' }];
      await report({ edits }, () => rows.delete(name));
    },
    () => {
      const name = newName();
      const edits = [{ path: ROLES, op: 'append', value: { name } }];
      return report({ edits }, () => inventedPeople.add(name));
    },
    () => setValue(`${ROLES}[${PEOPLE[random(PEOPLE.length)]}]/arc`, newName()),
    () => setValue('/archive/manuscript/chapterIndex[1]/status', random(2) ? 'done' : 'writing'),
    () => report({ profile: { genre: newName() }, todos: [{ label: newName() }] }),
  ];

  /** Two steps at a time, and now and then a write is cut short. */
  const playRound = async () => {
    const first = random(steps.length);
    const chosen = [steps[first], steps[(first + 1 + random(steps.length - 1)) % steps.length]];
    if (random(4) === 0) doomed.add(domainFilePath(projectId));
    await Promise.all(chosen.map((step) => step?.()));
    doomed.delete(domainFilePath(projectId));
  };
  return { playRound, rows, inventedPeople, values };
}

async function playHistory(projectId: string, seed: number): Promise<void> {
  await rm(domainFilePath(projectId), { force: true });
  const { playRound, rows, inventedPeople, values } = startHistory(projectId, seed);
  for (let round = 0; round < ROUNDS; round += 1) await playRound();
  await refreshProjectDomain(projectId);

  const { domain } = await readProjectDomain(projectId);
  const namesIn = (path: string) =>
    listOf(resolveProjectSitePath(domain, path)).map((row) => isRecord(row) && row.name);
  const stored = LISTS.flatMap((path) => namesIn(path).map((name) => `${path} ${name}`));
  const known = [...rows].map(([name, path]) => `${path} ${name}`);
  expect(stored.sort(), `seed ${seed}`).toEqual(known.sort());
  expect(namesIn(ROLES), `seed ${seed}`).toEqual(
    expect.arrayContaining([...PEOPLE, ...inventedPeople]),
  );
  for (const [path, value] of values) {
    expect(resolveProjectSitePath(domain, path), `seed ${seed}`).toBe(value);
  }
}

test('hundreds of random histories lose no row that nobody deleted', async () => {
  const play = async (_: unknown, place: number) => {
    const { id, folderPath } = await createProject({ name: `雾渡长河${place}` });
    await writeDocuments(folderPath, {
      '人物库/角色库.md': `# 角色库\n${PEOPLE.map((name) => `## ${name}\n`).join('')}`,
      '剧情库/卷1.md': '# 卷1 · 卷纲\n',
      '正文/第1章 渡口.md': '雾。',
    });
    for (let history = 0; history < HISTORIES_OF_EACH; history += 1) {
      await playHistory(id, place * HISTORIES_OF_EACH + history);
    }
  };
  await Promise.all(Array.from({ length: PROJECTS }, play));
});
