import { expect, test } from 'vitest';
import { writeDocuments } from '../../../e2e/sampleWorks';
import type { RoleKind } from '../../../shared/records/archive';
import { countWords } from '../../../shared/wordCounts';
import { readProjectFacts } from '../facts/recounts';
import { createProject } from '../newProject';
import { refreshProjectDomain } from './archive';
import { readProjectDomain } from './archiveFile';
import { buildArchiveAuditHint } from './auditHint';

interface Person {
  readonly name: string;
  readonly kind: RoleKind;
  readonly title: string;
}

const PEOPLE: readonly Person[] = [
  { name: '陈默', kind: 'lead', title: '快递员' },
  { name: '莫妮卡', kind: 'support', title: '邻居' },
  { name: '洛恩·艾什', kind: 'villain', title: '债主' },
];

const LABELS: Record<RoleKind, string> = {
  lead: '主角',
  support: '配角',
  villain: '反派',
  idea: '构思',
};

type Documents = Readonly<Record<string, string>>;
type Habit = (people: readonly Person[]) => Documents;

const LIFE = '## 童年\n父亲走得早。\n## 高光时刻\n雨夜里守住了桥。\n## 人物性格\n话少。\n';

/** How authors write down their people. Not every way tells the part that each plays. */
const PEOPLE_HABITS: Readonly<Record<string, Habit>> = {
  'a file for each': (people) =>
    Object.fromEntries(
      people.map(({ name, title }) => [`人物库/${name}.md`, `# ${name}\n身份：${title}\n${LIFE}`]),
    ),
  'a labelled file for each': (people) =>
    Object.fromEntries(
      people.map(({ name, kind, title }, index) => [
        `人物库/0${index + 1}-${LABELS[kind]}-${name}.md`,
        `# ${LABELS[kind]}小传：${name}\n- **身份**：${title}\n${LIFE}`,
      ]),
    ),
  'an index with labels': (people) => ({
    '人物库/人物表.md': `# 人物表\n\n${people
      .map(({ name, kind, title }) => `## ${LABELS[kind]}：${name}（${title}）\n### 童年\n苦。\n`)
      .join('\n')}\n## 人物关系\n### 债\n都欠着。\n`,
  }),
  'people below their part, in bold': (people) => ({
    '人物库/人物设定.md': `# 人物设定\n${people
      .map(({ name, kind, title }) => `## ${LABELS[kind]}\n### **${name}**\n身份：${title}\n`)
      .join('')}## 龙套\n`,
  }),
  'a letter for each, the name in brackets': (people) => ({
    '人物库/角色.md': `# 角色\n${people
      .map(({ name, kind, title }) => `## ${LABELS[kind]}A：${title}（${name}）\n`)
      .join('')}`,
  }),
  'tables below headings, without a title': (people) => ({
    '人物库/主要人物.md': people
      .map(({ name, title }) => `## ${name}\n| 项 | 内容 |\n| --- | --- |\n| 身份 | ${title} |\n`)
      .join('\n'),
  }),
  'an index and files': (people) => ({
    '人物库/索引.md': `# 角色库\n${people
      .map(({ name, kind }) => `## ${LABELS[kind]}：${name}\n`)
      .join('')}`,
    ...Object.fromEntries(
      people.map(({ name, title }) => [`人物库/${name}.md`, `# ${name}\n身份：${title}\n${LIFE}`]),
    ),
  }),
};

interface Chapter {
  readonly path: string;
  readonly number: number;
  readonly title: string;
}

const NUMERALS = '一二三四五六七八九十';

/** How authors name their chapters, three in each of two volumes. */
const CHAPTER_HABITS: Readonly<Record<string, readonly Chapter[]>> = {
  'numbers that run on': [1, 2, 3, 4, 5, 6].map((number) => ({
    path: `第${number}章 渡口${number}`,
    number,
    title: `渡口${number}`,
  })),
  'Chinese numerals': [1, 2, 3, 4, 5, 6].map((number) => ({
    path: `第${NUMERALS[number - 1]}章 渡口`,
    number: 0,
    title: `第${NUMERALS[number - 1]}章 渡口`,
  })),
  'a folder for each volume, numbers that start anew': ['第一卷', '第二卷'].flatMap((volume) =>
    [1, 2, 3].map((number) => ({ path: `${volume}/第${number}章`, number, title: '' })),
  ),
  'volumes in the names': ['卷一', '卷二'].flatMap((volume) =>
    [1, 2, 3].map((number) => ({
      path: `${volume} 第${number}章 雾`,
      number,
      title: `${volume} 雾`,
    })),
  ),
};

const textOf = ({ path }: Chapter) => `# ${path}\n雾从河面上漫过来。`;

const works = Object.keys(PEOPLE_HABITS).map(
  (habit, index) =>
    [habit, Object.keys(CHAPTER_HABITS)[index % Object.keys(CHAPTER_HABITS).length] ?? ''] as const,
);

test.each(works)('a novel with %s, its chapters with %s', async (people, chapterHabit) => {
  const chapters = CHAPTER_HABITS[chapterHabit] ?? [];
  const { id, folderPath } = await createProject({ name: '雾渡' });
  await writeDocuments(folderPath, {
    '状态.md': 'book_name: 《雾渡长河》\n',
    ...PEOPLE_HABITS[people]?.(PEOPLE),
    '剧情库/卷一.md': '# 卷一 · 灯灭\n## 伏笔\n- 石狮子\n',
    '剧情库/卷二.md': '# 卷二 · 过河\n',
    '章纲/第0007章.md': '# 还没写\n',
    ...Object.fromEntries(chapters.map((chapter) => [`正文/${chapter.path}.md`, textOf(chapter)])),
  });
  await refreshProjectDomain(id);
  const { domain } = await readProjectDomain(id);
  const { profile, characters, plot, manuscript } = domain?.archive ?? {};
  expect(profile?.name).toBe('雾渡长河');

  const roles = characters?.roles ?? [];
  expect(roles.map(({ name, title }) => [name, title]).sort()).toEqual(
    PEOPLE.map(({ name, title }) => [name, title]).sort(),
  );
  for (const { name, kind } of roles) {
    expect([undefined, PEOPLE.find((person) => person.name === name)?.kind]).toContain(kind);
  }
  expect(await buildArchiveAuditHint(domain, folderPath)).not.toContain('缺少');

  expect(plot?.volumes?.map(({ title }) => title)).toEqual(['卷一', '卷二']);
  expect(manuscript?.chapterIndex?.map(({ number, title }) => [number, title])).toEqual(
    chapters.map(({ number, title }) => [number, title]),
  );
  const last = chapters.at(-1) as Chapter;
  expect(manuscript?.chapter).toMatchObject({
    number: last.number,
    title: last.title,
    wordCount: countWords(textOf(last)),
  });
  expect(await readProjectFacts(id)).toMatchObject({
    chapters: { count: chapters.length },
    words: { total: chapters.reduce((sum, chapter) => sum + countWords(textOf(chapter)), 0) },
  });
});

test('a short drama with numbered episodes', async () => {
  const { id, folderPath } = await createProject({ name: '夜班电梯', scene: 'short-drama' });
  await writeDocuments(folderPath, {
    '03-人物关系与人物卡.md': `# 人物关系与人物卡\n${PEOPLE.map(
      ({ name, kind, title }, index) =>
        `## ${index + 1}. ${name}\n归类：${LABELS[kind]}\n身份：${title}\n### 欲望\n还债。\n`,
    ).join('')}## 人物关系\n都欠着。\n`,
    '04-分集卡点表.md': '| 集 | 事件 |\n| --- | --- |\n| 第1集 | 停电 |\n',
    '05-剧本/第1集.md': '陈默：谁？\n',
    '05-剧本/第二集 停电.md': '陈默：谁？\n',
    '05-剧本/第3-5集.md': '陈默：谁？\n',
    '07-审稿/第1集-审稿.md': '结论：通过\n',
  });
  await refreshProjectDomain(id);
  const { domain } = await readProjectDomain(id);
  expect(domain?.archive.characters?.roles).toMatchObject(PEOPLE);
  expect(await readProjectFacts(id)).toMatchObject({
    chapters: { count: 5 },
    words: { total: 15 },
    drama: { episodes: 5, scripted: 5, reviewed: 1 },
  });
});
