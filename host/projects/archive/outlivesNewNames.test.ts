import { expect, test } from 'vitest';
import { buildDomain } from '../../../lib/archive/skeleton';
import type { ProjectArchive, ProjectDomain } from '../../../shared/records/archive';
import { applyProjectSiteEdits } from './archivePaths';
import { arrangeAsDocuments, lookAtDocuments } from './looks';

const HISTORIES = 150;
const LOOKS = 8;

/** Whatever an author names, with what the agent has recorded of it. */
interface Named {
  name: string;
  mark?: string;
}
interface Volume extends Named {
  readonly acts: Named[];
  readonly chapters: Named[];
}
interface Work {
  readonly cast: Named[];
  /** Each has a document of his own. */
  readonly heroes: Named[];
  readonly rules: Named[];
  readonly volumes: Volume[];
  /** What the agent has read in a table, one by one. No heading names them. */
  readonly terms: readonly Named[];
}

const TABLE = { file: '设定/术语表.md', heading: '术语表' };

/** The documents of a work, its volumes, acts and chapters numbered as they stand. */
function documentsOf({ cast, heroes, rules, volumes }: Work): ReadonlyMap<string, string> {
  let count = 0;
  return new Map([
    ['人物/配角.md', `# 配角\n${cast.map(({ name }) => `## ${name}\n`).join('')}`],
    ...heroes.map(({ name }) => [`人物/${name}.md`, `# ${name}\n## 童年\n苦。\n`] as const),
    ...rules.map(({ name }) => [`设定/${name}.md`, `# ${name}\n`] as const),
    [TABLE.file, `# ${TABLE.heading}\n\n| 术语 | 说明 |\n|---|---|\n| 灰潮 | 尘 |\n`],
    ...volumes.flatMap(({ name, acts, chapters }, index) => {
      const volume = `第${index + 1}卷`;
      return [
        [`大纲/${volume} ${name}.md`, `# ${volume} ${name}\n`] as const,
        ...acts.map((act, place) => {
          const heading = `${volume} · 幕${place + 1} ${act.name}`;
          return [`大纲/${heading}.md`, `# ${heading}\n`] as const;
        }),
        ...chapters.map((chapter) => {
          count += 1;
          return [`正文/${volume} ${name}/第${count}章 ${chapter.name}.md`, '雾。'] as const;
        }),
      ];
    }),
  ]);
}

async function readDocuments(work: Work) {
  const texts = documentsOf(work);
  const paths = [...texts.keys()].sort();
  const read = async (path: string) => texts.get(path) ?? '';
  return {
    domain: await buildDomain({ name: '雾', scene: 'novel' }, { paths, read }),
    isComplete: true,
    listed: new Map(),
  };
}

/** Each row of the archive by the name that its documents give it, with the place for a mark. */
function rowsOf({ settings, characters, plot, manuscript }: ProjectArchive) {
  const volumes = '/archive/plot/volumes';
  return [
    ...(characters?.roles ?? []).map(({ name, arc }) => ({
      name,
      mark: arc,
      path: `/archive/characters/roles[${name}]/arc`,
    })),
    ...(settings?.rules ?? []).map(({ title, note }) => ({
      name: title,
      mark: note,
      path: `/archive/settings/rules[${title}]/note`,
    })),
    ...(plot?.volumes ?? []).flatMap(({ id, docs, goal, acts = [] }) => [
      { name: docs?.[0]?.title, mark: goal, path: `${volumes}[${id}]/goal` },
      ...acts.map((act) => ({
        name: act.source?.heading.split(' ').at(-1),
        mark: act.note,
        path: `${volumes}[${id}]/acts[${act.id}]/note`,
      })),
    ]),
    ...(manuscript?.chapterIndex ?? []).map(({ id, title, status }) => ({
      name: title,
      mark: status,
      path: `/archive/manuscript/chapterIndex[${id}]/status`,
    })),
  ];
}

/** One history of a work, the same for every run of its seed. */
async function playHistory(seed: number): Promise<void> {
  let state = seed;
  const random = (below: number): number => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return Math.floor((state / 2 ** 32) * below);
  };
  let count = 0;
  const named = (): Named => ({ name: `名${String.fromCodePoint(0x5000 + count++)}` });
  const volume = (): Volume => ({
    ...named(),
    acts: [named(), named()],
    chapters: [named(), named()],
  });
  const work: Work = {
    cast: [named(), named(), named()],
    heroes: [named(), named()],
    rules: [named(), named()],
    volumes: [volume(), volume()],
    terms: [named(), named()],
  };
  const everything = () => [
    ...work.cast,
    ...work.heroes,
    ...work.rules,
    ...work.terms,
    ...work.volumes.flatMap((one) => [one, ...one.acts, ...one.chapters]),
  ];

  /** The author renames, moves, inserts or removes one thing. The answer takes it back. */
  const change = () => {
    const { acts, chapters } = work.volumes[random(work.volumes.length)] ?? volume();
    const lists: readonly (readonly [Named[], () => Named])[] = [
      [work.cast, named],
      [work.heroes, named],
      [work.rules, named],
      [acts, named],
      [chapters, named],
      [work.volumes, volume],
    ];
    const [list, create] = lists[random(lists.length)] ?? [work.cast, named];
    const at = random(list.length);
    const one = list[at];
    const before = { list: [...list], name: one?.name ?? '' };
    const way = random(4);
    if (way === 0 && one) one.name = named().name;
    else if (way === 1 && list.length > 1) list.splice(at, 1);
    else if (way === 2 && one) list.splice(random(list.length), 0, ...list.splice(at, 1));
    else list.splice(at, 0, create());
    return () => {
      list.splice(0, list.length, ...before.list);
      if (one) one.name = before.name;
    };
  };
  /** The agent records something of what it finds in the archive. */
  const record = (domain: ProjectDomain): ProjectDomain => {
    const things = new Map(everything().map((thing) => [thing.name, thing]));
    const edits = rowsOf(domain.archive).flatMap(({ name = '', mark, path }) => {
      const thing = things.get(name);
      if (!thing || mark || random(2)) return [];
      thing.mark = path.endsWith('status') ? 'done' : `记${count++}`;
      return { path, value: thing.mark };
    });
    return applyProjectSiteEdits(domain, edits).domain as unknown as ProjectDomain;
  };

  let domain = await lookAtDocuments(null, await readDocuments(work));
  const terms = work.terms.map(({ name }) => ({ title: name, source: TABLE }));
  domain = applyProjectSiteEdits(domain, [
    { path: `/archive/settings/rules[${TABLE.heading}]`, op: 'delete' },
    { path: '/archive/settings/rules', op: 'append', value: terms },
  ]).domain as unknown as ProjectDomain;
  for (let look = 0; look < LOOKS; look += 1) {
    domain = record(domain);
    const undo = change();
    if (random(3) === 0) {
      domain = await lookAtDocuments(domain, await readDocuments(work));
      undo();
    }
    const documents = await readDocuments(work);
    domain = await lookAtDocuments(domain, documents);
    if (random(3) === 0) domain = arrangeAsDocuments(domain, documents);
    const names = new Set(everything().map(({ name }) => name));
    const marks = rowsOf(domain.archive).filter(({ name = '', mark }) => mark && names.has(name));
    expect(marks.map(({ name, mark }) => `${name} ${mark}`).sort(), `seed ${seed}`).toEqual(
      everything()
        .filter(({ mark }) => mark)
        .map(({ name, mark }) => `${name} ${mark}`)
        .sort(),
    );
  }
}

test('what the agent has recorded stays with its people, rules, volumes, acts and chapters', async () => {
  for (let seed = 0; seed < HISTORIES; seed += 1) await playHistory(seed);
});
