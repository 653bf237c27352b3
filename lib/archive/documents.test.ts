import { Converter } from 'opencc-js';
import { expect, test } from 'vitest';
import { defaultSceneDefinition } from '../../shared/scenes';
import { inOrderOfNumerals } from '../../shared/sorting';
import { chapterOrder, readChapterName } from '../chapterFiles';
import { followFiles, parseByFile } from './chapters';
import { buildProjectBinding, withoutCopies } from './documentsOfPages';
import { parseByHeading } from './headings';
import { parseKeyValues } from './keyValues';
import { inOneWriting } from './oneWriting';
import { parseCharacters, parseDramaCharacters, parsePeople } from './people';
import { isPersonSection } from './personNames';
import { toPlotVolumes } from './plotVolumes';
import { buildDomain } from './skeleton';
import { knowAgain } from './told';
import { isMapOrHistoryRule, toWorldRules, withOwnTitles } from './worldRules';

const lines = (...texts: string[]) => texts.join('\n');
const inTraditional = Converter({ from: 'cn', to: 'tw' });

test('headings form a tree; a note is the first line that tells something', () => {
  const text = lines(
    '开头的话不属于任何标题',
    '# 世界 ##',
    '> producer: plot',
    '> 消费：世界',
    '',
    '- 正文',
    '## [神殿](<神殿 (旧).md>)即总部',
    '一行说明',
    '### 更深一层',
    '## 年表',
    '| 年份 | 事件 |',
    '| --- | --- |',
    '## **代价**',
    '> **主线版**：有代价',
    '第二行',
    '####### 不是标题',
    '#也不是',
  );
  const [rule, ...others] = toWorldRules(parseByHeading(text, '设计库/世界.md'));
  expect(others).toEqual([]);
  expect(rule).toMatchObject({ title: '世界', note: '正文', source: { heading: '世界' } });
  expect(rule).not.toHaveProperty('detail');
  expect(rule?.subrules).toMatchObject([
    { title: '神殿即总部', note: '一行说明' },
    { title: '年表', detail: lines('| 年份 | 事件 |', '| --- | --- |') },
    {
      title: '代价',
      note: '主线版：有代价',
      detail: lines('> **主线版**：有代价', '第二行', '####### 不是标题', '#也不是'),
    },
  ]);
  expect(rule?.subrules?.[0]).not.toHaveProperty('detail');
  expect(rule?.subrules?.[1]).not.toHaveProperty('note');
});

test.each(['[', '#', '# ', '（', '\t', '*'])(
  'a row and a heading with a million times %j hold nobody up',
  (mark) => {
    const marks = mark.repeat(1_000_000 / mark.length);
    const text = `# 人物库\n## 陈默\n身份：快递员${marks}x\n## ${marks}x`;
    expect(parseCharacters(text, '人物库/索引.md')[0]?.name).toBe('陈默');
  },
);

test.each([
  ['设计库/宏观地理格局.md', true],
  ['设计库/地图/北境.md', true],
  ['世界觀/編年史.md', true],
  ['01 世界/02 大事记.md', true],
  ['设计库/世界.md', false],
])('%s tells of the map or of history: %s', (file, expected) => {
  expect(isMapOrHistoryRule({ source: { file, heading: '' } })).toBe(expected);
});

test('a page finds its folder in traditional writing too', () => {
  const paths = ['劇情大綱/總綱.md', '正文/第一章.md', '設計庫.md'];
  const { settings, plot, manuscript } = buildProjectBinding(defaultSceneDefinition(), paths).pages;
  expect([settings, plot, manuscript].map((page) => page?.dirs[0])).toEqual([
    '设计库/',
    '劇情大綱/',
    '正文/',
  ]);
});

test('a work in traditional writing is read like any other, and keeps its own', async () => {
  const card = lines(
    '## 基本資料',
    '- 職業：工程師',
    '- 動機：還清父親的債',
    '## 經歷',
    '在港區長大。',
  );
  const texts = new Map([
    ['狀態.md', 'book_name: 《退潮》'],
    ['設定/世界觀.md', '# 潮汐\n每天只退一次。'],
    ['設定/世界地圖.md', '# 北港\n三面環海。'],
    ['設定/世界歷史.md', '# 大退潮\n百年前的事。'],
    ['人物/周鐵山.md', lines('# 周鐵山人物設定', '定位：反派', card)],
    ['人物/配角.md', lines('# 配角', '| 角色名稱 | 身分 |', '|---|---|', '| 葉後山 | 燈塔看守 |')],
    ['大綱/卷一.md', lines('# 卷一 · 卷綱', '## 伏筆', '- 裂開的鐘')],
    ['第一冊/第2節 夜雨.md', '雨。'],
    ['第一冊/第十節 退潮.md', '潮。'],
  ]);
  const read = async (path: string) => texts.get(path) ?? '';
  const { archive } = await buildDomain(
    { name: '退潮', scene: 'novel' },
    { paths: [...texts.keys()], read },
  );
  expect(archive.profile).toMatchObject({ name: '退潮', sources: [{ file: '狀態.md' }] });
  expect(archive.settings?.rules?.map(({ title }) => title)).toEqual(['潮汐']);
  expect(archive.characters?.roles).toMatchObject([
    { name: '周鐵山', kind: 'villain', title: '工程師', motivation: '還清父親的債' },
    { name: '葉後山', kind: 'support', title: '燈塔看守' },
  ]);
  expect(archive.plot?.volumes).toMatchObject([{ title: '卷一', foreshadows: ['裂開的鐘'] }]);
  expect(archive.manuscript?.chapterIndex?.map(({ title }) => title)).toEqual([
    '第2節 夜雨',
    '第十節 退潮',
  ]);
});

test('what Taiwan and Hong Kong write above a part of a description is known', () => {
  const titles = `基本資訊 個人檔案 經歷 動機 慾望 恐懼 弱點 祕密 秘密 習慣 語言 說話 感情線 關鍵事件 轉折
    執念 結局 年齡 性別 命運 優缺點 臺詞 台詞 隨身物 氣質 武功 過往 種族 法寶 國籍 特徵
    藝名 綽號 標籤`;
  expect(titles.split(/\s+/).filter((title) => !isPersonSection(title))).toEqual([]);
});

test('a small or numbered work fills its pages too', async () => {
  const texts = new Map([
    ['02-世界观设定/河.md', '# 河'],
    ['人物.md', '# 人物\n## 洛恩\n## 薇拉\n身份：船员'],
    ['人物/薇拉.md', '# 薇拉\n身份：领队'],
    ['大纲.txt', '# 卷1 · 卷纲'],
    ['04_正文集/序章.md', '雾。'],
    ['第一卷/第1章.md', '雾。'],
    ['草稿/第9章.md', '雾。'],
  ]);
  const read = async (path: string) => texts.get(path) ?? '';
  const { archive } = await buildDomain(
    { name: '雾', scene: 'novel' },
    { paths: [...texts.keys()], read },
  );
  expect(archive).toMatchObject({
    settings: { rules: [{ title: '河' }] },
    characters: { roles: [{ name: '薇拉', title: '领队' }, { name: '洛恩' }] },
    plot: { volumes: [{ title: '卷1' }] },
    manuscript: { chapterIndex: [{ title: '序章' }, { id: '第一卷/1' }] },
  });
});

test.each([
  ['人物', '大纲'],
  ['人物小传', '剧情大纲'],
  ['主要角色', '第一卷大纲'],
])('among all notes in one folder, each page finds its own: %s, %s', async (people, outline) => {
  const texts = new Map([
    ['001 夜雨.txt', '雾。'],
    ['设定/世界.md', '# 河'],
    ['设定/角色等级.md', '# 等级\n## 炼气\n## 筑基'],
    [`设定/${people}.md`, `# ${people}\n## 洛恩`],
    [`设定/${outline}.md`, '# 第一卷 纸伞'],
  ]);
  const read = async (path: string) => texts.get(path) ?? '';
  const { archive } = await buildDomain(
    { name: '雾', scene: 'novel' },
    { paths: [...texts.keys()], read },
  );
  expect(archive).toMatchObject({
    characters: { roles: [{ name: '洛恩' }] },
    plot: { volumes: [{ title: '卷一' }] },
    manuscript: { chapterIndex: [{ number: 1, title: '夜雨' }] },
  });
  expect(archive.settings?.rules?.map(({ title }) => title)).toEqual(['河', '等级']);
});

test('each person may have a file among the notes', async () => {
  const texts = new Map([
    ['第一卷/第1章 夜雨.md', '雾。'],
    ['设定/世界观.md', '# 河'],
    ['设定/人物/洛恩.md', '# 洛恩\n身份：船员'],
  ]);
  const read = async (path: string) => texts.get(path) ?? '';
  const { archive } = await buildDomain(
    { name: '雾', scene: 'novel' },
    { paths: [...texts.keys()], read },
  );
  expect(archive.settings?.rules?.map(({ title }) => title)).toEqual(['河']);
  expect(archive.characters?.roles?.map(({ name }) => name)).toEqual(['洛恩']);
});

test('what stands in a document tells whom it is about, whatever it and its folder are called', async () => {
  const texts: Record<string, string> = {
    '人物小传/A01_温以宁.md': '# A01 温以宁\n- 身份：插画师',
    '设定/角色卡/B02_顾淮.md': '# B02 顾淮\n- 身份：医生',
    '设定/世界观.md': '# 丧尸\n怕盐。',
    '设定/登记.md': '# 避难所登记\n| 编号 | 姓名 | 年龄 |\n|-|-|-|\n| 1 | 姜禾 | 29 |',
    '设定/雷震.md': '# 雷震\n- 姓名：雷震\n## 往事\n当过兵。',
  };
  const { archive } = await buildDomain(
    { name: '雾', scene: 'novel' },
    { paths: Object.keys(texts), read: async (path) => texts[path] ?? '' },
  );
  expect(archive.settings?.rules?.map(({ title }) => title)).toEqual(['丧尸']);
  const names = archive.characters?.roles?.map(({ name }) => name);
  expect(names?.toSorted()).toEqual(['姜禾', '温以宁', '雷震', '顾淮']);
});

test('a note without a title bears the name of its file', async () => {
  const texts: Record<string, string> = {
    '大纲/第一卷 纸伞.md': '还债。\n## 伏笔\n- 钟',
    '设定/菜品/阳春面.md': '---\ntags: [菜品]\n---\n八块一碗。\n\n## 做法\n先下面。',
    '设定/菜品/海参.md': '葱要炸到微焦。',
    '设定/菜品/空.md': '---\ntags: [菜品]\n---\n',
  };
  const { archive } = await buildDomain(
    { name: '雾', scene: 'novel' },
    { paths: Object.keys(texts), read: async (path) => texts[path] ?? '' },
  );
  expect(archive.plot?.volumes).toMatchObject([{ title: '卷一', foreshadows: ['钟'] }]);
  expect(archive.settings?.rules).toMatchObject([
    { title: '阳春面', note: '八块一碗。', subrules: [{ title: '做法' }] },
    { title: '海参', note: '葱要炸到微焦。' },
  ]);
});

test('rules of one name bear that of their note as well', () => {
  const rulesIn = (file: string, text: string) => toWorldRules(parseByHeading(text, file));
  const rules = [
    ...rulesIn('设定/红月医院/规则.md', '# 规则'),
    ...rulesIn('设定/纸人村/规则.md', '# 规则\n# 灯'),
    ...rulesIn('设定/阳春面.md', '# 规则'),
  ];
  const titles = withOwnTitles(rules).map(({ title }) => title);
  expect(titles).toEqual(['红月医院 · 规则', '纸人村 · 规则', '灯', '阳春面 · 规则']);
});

test('copies beside a document are none', () => {
  const marks = [' (1)', '（2）', ' - 副本', ' 的冲突副本', ' copy', ' 的衝突副本'];
  const copies = marks.map((mark) => `设定/沈砚${mark}.md`);
  const others = ['设定/沈砚传.md', '设定/灯 (1).md', '第1章.md', '第1章 (1).md', '设定/副本.md'];
  const paths = ['设定/沈砚.md', ...others];
  expect(withoutCopies([...copies, ...paths])).toEqual(paths);
});

const [cast, minor] = ['## 洛恩（船员）\n', '## 薇拉（领队）\n'];
const [first, second] = ['## 第一卷 纸伞\n', '## 第二卷 灯\n'];

test.each<[string, Record<string, string>]>([
  [
    'documents that are named alike',
    {
      '世界观.md': '# 河',
      '末世设定.md': '# 末世设定\n## 主角\n会修灯。',
      '人物设定.md': cast,
      '配角.md': minor,
      '剧情大纲.md': first,
      '第二卷大纲.md': second,
    },
  ],
  [
    'one document',
    { '设定.md': `# 河\n# 一、主要人物\n${cast}${minor}# 大纲\n${first}${second}# 剧情\n待定` },
  ],
])('all notes may stand in %s at the top', async (_, texts) => {
  const { archive } = await buildDomain(
    { name: '雾', scene: 'novel' },
    { paths: Object.keys(texts), read: async (path) => texts[path] ?? '' },
  );
  expect(archive.settings?.rules?.map(({ title }) => title)).toEqual(
    expect.arrayContaining(['河']),
  );
  expect(archive.settings?.rules?.map(({ title }) => title)).not.toContain('人物设定');
  expect(archive.characters?.roles?.map(({ name }) => name)).toEqual(['洛恩', '薇拉']);
  expect(archive.plot?.volumes?.map(({ title }) => title)).toEqual(['卷一', '卷二']);
});

test('notes in a folder of any name fill the pages that have nothing else, unless it may be of another work', async () => {
  const texts = new Map([
    ['卷一 潮下城/第1章 大人物.md', '潮。'],
    ['012 世界.md', '雾。'],
    ['反派.md', '雾里走来一个人。'],
    ['资料/世界.md', '# 潮下城'],
    ['资料/力量设定.md', '# 听潮'],
    ['资料/人物设定.md', '# 人物\n## 洛恩'],
    ['资料/大纲.md', '# 第一卷 纸伞'],
    ['资料/编辑意见.md', '# 节奏慢'],
    ['拆书参考/人物.md', '# 人物\n## 别人'],
    ['素材/大纲.md', '# 第一卷 别人的书'],
  ]);
  const read = async (path: string) => texts.get(path) ?? '';
  const { archive } = await buildDomain(
    { name: '雾', scene: 'novel' },
    { paths: [...texts.keys()], read },
  );
  expect(archive.settings?.rules?.map(({ title }) => title)).toEqual(['潮下城', '听潮']);
  expect(archive.characters?.roles?.map(({ name }) => name)).toEqual(['洛恩']);
  expect(archive).not.toHaveProperty('plot');
});

test('documents of one volume come together, whatever number an act gives itself', () => {
  const titles = [
    '总纲',
    '卷1 · 卷纲',
    '卷1 · 幕1 开局',
    '卷1 · 幕7 反击',
    '卷1 · 需求brief',
    '卷一：开篇',
  ];
  const documents = titles.map((title) => `# ${title}\n## 伏笔清单\n- 残碑\n2. 钥匙`);
  const nodes = documents.flatMap((text) => parseByHeading(text, '剧情库/a.md'));
  const volumes = toPlotVolumes(nodes).map(({ id, title, acts, docs, foreshadows }) => ({
    is: `${id} ${title}`,
    acts: acts?.map((act) => `${act.id} ${act.title}`),
    docs: docs?.map((doc) => doc.title),
    foreshadows: foreshadows?.length,
  }));
  expect(volumes).toEqual([
    { is: 'vol1 总纲', docs: ['卷纲'], foreshadows: 2 },
    {
      is: 'vol2 卷1',
      acts: ['vol2-act1 幕1-1', 'vol2-act2 幕1-2'],
      docs: ['卷纲', '需求brief'],
      foreshadows: 8,
    },
    { is: 'vol3 卷一', docs: ['开篇'], foreshadows: 2 },
  ]);
});

test('one document may outline all volumes', () => {
  const titlesOf = (text: string) =>
    toPlotVolumes(parseByHeading(text, '大纲.md')).map(({ title, docs }) => [
      title,
      docs?.[0]?.title,
    ]);
  const volumes = '## 第一卷 灯灭\n### 伏笔\n- 灯\n## 第二卷 过河';
  const read = [
    ['卷一', '灯灭'],
    ['卷二', '过河'],
  ];
  expect(titlesOf(`# 大纲\n${volumes}`)).toEqual(read);
  expect(titlesOf('# 大綱\n## 卷壹 灯灭\n## 第貳卷 过河')).toEqual(read);
  const whole = [['序卷', '旧炉'], ...read, ['终卷', '铁锈']];
  expect(titlesOf(`# 大纲\n## 序卷 旧炉\n${volumes}\n## 终卷 铁锈`)).toEqual(whole);
  expect(titlesOf(`# 大纲\n还债。\n${volumes}`)).toEqual([['大纲', '卷纲'], ...read]);
  expect(titlesOf(`# 大纲\n${volumes}\n# 卷1 · 卷纲`)).toEqual([['卷一', '卷纲'], read[1]]);
});

test('the name of a document or of its folder tells the volume that its heading leaves out', () => {
  const documents = [
    ['卷1-卷纲.md', '渡口雪'],
    ['卷1-幕1-出门.md', '出门'],
    ['第二卷/卷纲.md', '王府灯'],
    ['第二卷/入府.md', '第一幕 入府'],
  ] as const;
  const nodes = documents.flatMap(([file, title]) => parseByHeading(`# ${title}`, `大纲/${file}`));
  expect(toPlotVolumes(nodes)).toMatchObject([
    { title: '卷1', docs: [{ title: '渡口雪' }], acts: [{ source: { heading: '出门' } }] },
    { title: '卷二', docs: [{ title: '王府灯' }], acts: [{ source: { heading: '第一幕 入府' } }] },
  ]);
});

test('the volumes of a detective story may be its cases, which are parts of any others', () => {
  const titlesOf = (...documents: readonly (readonly [file: string, title: string])[]) =>
    toPlotVolumes(documents.flatMap(([file, title]) => parseByHeading(`# ${title}`, file))).map(
      ({ title, docs }) => [title, ...(docs?.map((doc) => doc.title) ?? [])],
    );
  const cases = [
    ['大纲/案一 灯塔.md', '案一 灯塔'],
    ['大纲/案二/线索.md', '蟒袍'],
    ['大纲/第三案.md', '第三案 当票'],
  ] as const;
  expect(titlesOf(...cases)).toEqual([
    ['案一', '灯塔'],
    ['案二', '蟒袍'],
    ['案三', '当票'],
  ]);
  const volumes = titlesOf(['大纲/卷一.md', '卷一 雾'], ['大纲/卷二/案九.md', '案九 冰'], ...cases);
  expect(volumes.map(([title]) => title)).toEqual(['卷一', '卷二']);
});

test('hints may stand in a table', () => {
  const table =
    '| 内容 | 埋在 | 收在 |\n| --- | --- | --- |\n| **石狮子** | 第 1 章 | 第 22 章 |\n| 灯 | | |';
  const [volume] = toPlotVolumes(parseByHeading(`# 第一卷\n## 伏笔\n- 残碑\n\n${table}`, '卷.md'));
  expect(volume?.foreshadows).toEqual(['残碑', '石狮子 · 埋在：第 1 章 · 收在：第 22 章', '灯']);
});

test('a new volume comes at its place and takes nothing from the others', () => {
  const names = ['前传', '总纲2.0', '卷2', '第三卷 灯', '卷四', '卷10', '卷二十一', '尾声', '后记'];
  const paths = names.map((name) => `02-剧情/${name}/a.md`);
  expect(inOrderOfNumerals(paths.toSorted())).toEqual(paths);
  const volumesOf = (...titles: string[]) =>
    toPlotVolumes(titles.flatMap((title) => parseByHeading(`# ${title}\n`, 'a.md')));
  const spelled = volumesOf('第一卷 · 灯灭', '第一卷 第二幕', '第二卷 过河 · 卷纲', '卷三 - 灯');
  expect(spelled.map(({ title, acts, docs }) => [title, acts?.length, docs?.[0]?.title])).toEqual([
    ['卷一', 1, '灯灭'],
    ['卷二', undefined, '过河 · 卷纲'],
    ['卷三', undefined, '灯'],
  ]);
  const mixed = volumesOf('第一卷 灯灭', '卷1 · 幕1 渡口', '卷2 · 幕1', '第二卷 过河');
  expect(mixed.map(({ title, acts, docs }) => [title, acts?.length, docs?.[0]?.title])).toEqual([
    ['卷一', 1, '灯灭'],
    ['卷2', 1, '过河'],
  ]);
});

test.each([
  ['| 名字 | **林晚** |', [['名字', '林晚']]],
  ['| --- | :-: |', []],
  ['| 甲 | 乙：丙 | 丁 |', []],
  ['> - **名字**：`林晚`', [['名字', '林晚']]],
  [`${'长'.repeat(41)}：值`, []],
  ['时间：12:30', [['时间', '12:30']]],
  ['- 身份:: 修表匠', [['身份', '修表匠']]],
])('%j states %j', (text, rows) => {
  expect(parseKeyValues(text).map(({ key, value }) => [key, value])).toEqual(rows);
});

test.each([
  ['主角：洛恩', '洛恩', { kind: 'lead' }],
  ['主角 · 洛恩', '洛恩', { kind: 'lead' }],
  ['主角 · 洛恩（流亡剑客）', '洛恩', { kind: 'lead', title: '流亡剑客' }],
  ['主角卡：洛恩', '洛恩', { kind: 'lead' }],
  ['主角：陈默（快递员）', '陈默', { kind: 'lead', title: '快递员' }],
  ['主角（苏禾）', '苏禾', { kind: 'lead' }],
  ['陈默 · 快递员', '陈默', { title: '快递员' }],
  ['女主角：林晚', '林晚', { kind: 'lead' }],
  ['1. 配角A：老刑警（陆崇山）', '陆崇山', { kind: 'support', title: '老刑警' }],
  ['配角Alice', 'Alice', { kind: 'support' }],
  ['薇拉（猎队领队 · 情感锚点）', '薇拉', { title: '猎队领队' }],
  ['赖总管（反派）', '赖总管', { kind: 'villain', title: '反派' }],
  ['沈知意（28 岁，女主）', '沈知意', { kind: 'lead', title: '女主' }],
  ['沈知意（女主，28 岁，离婚律师）', '沈知意', { kind: 'lead', title: '离婚律师' }],
  ['配角一：唐果', '唐果', { kind: 'support' }],
  ['女主人公 沈知意', '沈知意', { kind: 'lead' }],
  ['前期反派：赵虎', '赵虎', { kind: 'villain' }],
  ['老周（男主、女主的师父）', '老周', { title: '男主、女主的师父' }],
  ['配角：秦曼（反派）', '秦曼', { kind: 'support', title: '反派' }],
  ['T800 终结者', 'T800 终结者', {}],
  ['宿敌 卡恩：剑圣', '宿敌 卡恩', { kind: 'villain' }],
  ['女主：沈知意，26岁', '沈知意', { kind: 'lead' }],
  ['沈知意, 26岁, 落魄千金', '沈知意', { title: '落魄千金' }],
  ['男主, 顾霆', '顾霆', { kind: 'lead' }],
  ['顾霆，男主', '顾霆', { kind: 'lead', title: '男主' }],
  ['苏苏，女主的闺蜜', '苏苏', { title: '女主的闺蜜' }],
  ['苏苏 · 女主闺蜜', '苏苏', { title: '女主闺蜜' }],
  ['女主妈妈', '女主妈妈', {}],
  ['男主角的师父（沈青）', '沈青', { title: '男主角的师父' }],
  ['女主妈妈：李秀兰', '李秀兰', { title: '女主妈妈' }],
  ['反派哥舒翰', '哥舒翰', { kind: 'villain' }],
  ['顾寒州 / 男主', '顾寒州', { kind: 'lead' }],
  ['男主/顾寒州', '顾寒州', { kind: 'lead' }],
  ['女主 沈知意 26岁', '沈知意', { kind: 'lead' }],
  ['沈知意 女 二十六岁，落魄千金', '沈知意', { title: '落魄千金' }],
  ['闺蜜：唐果，25岁', '唐果', { title: '闺蜜' }],
  ['大师兄：陆七', '陆七', { title: '大师兄' }],
  ['恶毒女配·林婉儿', '林婉儿', { kind: 'support' }],
  ['1️⃣ 沈知意 👩‍⚖️', '沈知意', {}],
  ['季云舒 · 女 · 30 · 修复师', '季云舒', { title: '修复师' }],
  ['陆小七，★主角，捕快', '陆小七', { kind: 'lead', title: '捕快' }],
  ['艾瑞克·索恩 - 主角', '艾瑞克·索恩', { kind: 'lead' }],
  ['苏轼（字子瞻）', '苏轼', { aliases: ['子瞻'] }],
  ['Fox（陆鸣）', 'Fox', { aliases: ['陆鸣'] }],
  ['沈浪子（暂名，要改）', '沈浪子', {}],
  ['秦教授 — 犯罪心理学家（别太早露面）', '秦教授', { title: '犯罪心理学家' }],
  ['3号：前妻 许曼（律师）', '许曼', { title: '律师' }],
  ['死者：郑国栋', '郑国栋', { title: '死者' }],
  ['代号：白鹭一号 / 纪南星', '白鹭一号', {}],
  ['路易斯·贝尔（船长的弟弟）？', '路易斯·贝尔', { title: '船长的弟弟' }],
])('the heading %s is about %s', (heading, name, expected) => {
  const [role] = parseCharacters(`# 角色库\n## ${heading}`, '人物库/索引.md');
  const { source, ...person } = role ?? {};
  expect(person).toEqual({ name, ...expected });
});

test('a section of one line says as much as a line with its name', () => {
  const text = '# 洛恩\n## 身份\n领队\n## 动机\n找到父亲。\n## 弧光\n先逃。\n后来留下。';
  const [role] = parseCharacters(text, '人物库/洛恩.md');
  expect(role).toMatchObject({ title: '领队', motivation: '找到父亲。' });
  expect(role).not.toHaveProperty('arc');
});

test('an index gives one person for each name, leads first, without sections that hold none', () => {
  const index = lines(
    '# 角色库',
    '### 薇拉（猎队领队）',
    '定位：配角',
    '身份：领队',
    '动机：复仇',
    '### 一次性角色',
    '#### 卡恩',
    '### 主角：洛恩',
    '### 洛恩（别名）',
    '## 对手阶梯',
    '### 赖总管',
    '# 第二个标题不算',
    '## 路人',
  );
  const roles = parseCharacters(index, '人物库/索引.md');
  expect(roles.map(({ name }) => name)).toEqual(['洛恩', '薇拉', '卡恩']);
  expect(roles[1]).toMatchObject({ title: '领队', motivation: '复仇' });
});

test.each([
  ['', '人物库/洛恩.md', ['洛恩']],
  ['姓名：洛恩·艾什', '人物库/主角.md', ['洛恩·艾什']],
  ['# 剧档案 · 卡恩（一次性）\n弧光：赎罪', '人物库/x.md', ['卡恩']],
  ['# 洛恩 | 剑客', '人物库/洛恩.md', ['洛恩']],
  ['# 角色库', '人物库/角色库.md', []],
  ['# 角色库\n定位：全书人物\n## 洛恩', '人物库/角色库.md', ['洛恩']],
  ['# 洛恩\n## 基本信息\n## 性格特点\n## 与薇拉的约定', '人物库/洛恩.md', ['洛恩']],
  ['# 人物档案：洛恩\n身份：剑客\n## 桥上的那一夜', '人物库/洛恩.md', ['洛恩']],
  ['# 主角设定\n## 性格', '人物库/洛恩.md', ['洛恩']],
  ['# 主要角色设定\n## 能力体系\n## 洛恩', '人物库/主要角色设定.md', ['洛恩']],
  ['# 人物卡\n## 一、外貌\n## 二、经历', '人物库/洛恩.md', ['洛恩']],
  ['# 雾渡帮\n## 基本信息\n## 成员\n### 甲\n#### 性格\n### 乙', '人物库/雾渡帮.md', ['甲', '乙']],
  ['# 林晚\n## 童年\n## 高光时刻\n## 雨夜', '人物库/林晚.md', ['林晚']],
  ['## 性格\n## 经历', '人物库/林晚.md', ['林晚']],
  ['# 林晚\n## 相关人物\n### 周浔', '人物库/林晚.md', ['林晚']],
  ['# 主角小传：陈默\n## 雨夜', '人物库/主角.md', ['陈默']],
  ['# 陈默 人物小传\n身份：外卖员', '人物库/陈默.md', ['陈默']],
  ['# 主角\n## 基本信息\n姓名：陈默\n## 童年', '人物库/主角.md', ['陈默']],
  ['# 人物\n## 陈队\n身份：刑警\n## 系统\n性格：毒舌', '人物库/人物.md', ['陈队', '系统']],
  ['他很穷。', '人物库/主角.md', []],
  ['陈默：快递员\n苏禾：医生', '人物库/人物表.txt', []],
  ['# 人物模板\n## 姓名\n## 外貌', '人物库/人物模板.md', []],
  ['# 人物关系\n## 陈默与苏禾', '人物库/人物关系.md', []],
  ['# 人物设定\n## 主角\n### **陈默**\n## 龙套\n## 人物性格', '人物库/设定.md', ['陈默']],
  ['从别处抄来的几段话。', '人物库/参考.txt', []],
  ['# 人物卡\n## 改名对照\n## 陈默\n## 信息差表\n## 选角建议', '人物库/人物卡.md', ['陈默']],
  ['# 弟子\n## 青云门\n### 张小凡\n身份：弟子', '人物库/门派.md', ['张小凡']],
  ['# 总表\n## 主角团\n### 陈默\n## 雾港\n### 韩九\n赌鬼。', '人物.md', ['陈默', '韩九']],
  ['# 总表\n## 龙套\n### 老赵\n## 陈默\n### 第一卷\n还债。', '人物.md', ['老赵', '陈默']],
  ['# 主角金手指\n## 系统面板', '人物库/主角金手指.md', []],
  ['## 陈默\n### 童年\n## 莫妮卡', '人物库/主要人物.md', ['陈默', '莫妮卡']],
  ['# 起名备选\n- 叶孤舟', '人物库/起名备选.md', []],
  ['# 主要人物\n## 陈默\n# 次要人物\n## 老赵\n# 世界观\n## 灵气', '人物.md', ['陈默', '老赵']],
  ['# 人物\n## 陈默\n## 其他人物\n### 老赵\n## 其他\n### 道具', '人物.md', ['陈默', '老赵']],
  ['# 人物\n## 其他重要角色\n### 老赵\n## 其他男配\n### 顾三', '人物.md', ['老赵', '顾三']],
  ['# Characters\n## Loen Ash\n**Role:** lead', '人物库/Characters.md', ['Loen Ash']],
  ['| 关系 | 说明 |\n| - | - |\n| 师徒 | 决裂 |', '人物库/人物表.md', []],
  ['# 人物\n## R-17\n## R-18（护卫机）', '人物.md', ['R-17', 'R-18']],
  [
    '| 姓名 | 身份 |\n| - | - |\n| 约翰（大副） | 水手 |\n| 约翰（修士） | 僧 |',
    '人物.md',
    ['约翰（大副）', '约翰（修士）'],
  ],
  [
    '# 人物\n## 沈家\n| 姓名 | 身份 |\n|-|-|\n| 王氏 | 沈砚之母 |\n## 顾家\n| 姓名 | 身份 |\n|-|-|\n| 王氏 | 歌女 |',
    '人物.md',
    ['王氏（沈家）', '王氏（顾家）'],
  ],
  [
    '# 人物\n## 客栈\n- **孟婆婆**：卖茶的，耳背\n- **李老师**：教人识字',
    '人物.md',
    ['孟婆婆', '李老师'],
  ],
  ['---\ntitle: 笔记\n---\n# [[陈默]]', '人物库/01-陈默.md', ['陈默']],
  ['# {{title}}\n- 身份：', '人物/人物模板.md', []],
  ['第一代老板。\n## 出场\n第三章', '人物/沈桂芝.md', ['沈桂芝']],
  ['# 选手\n## Fox（陆鸣）\n嘴硬。\n## King（顾承泽）\n三冠王。', '人物/选手.md', ['Fox', 'King']],
  ['# 人物\n## 王国\n### 雷恩\n爱脸红。\n### 艾莉丝 ★（女主）', '人物.md', ['艾莉丝', '雷恩']],
  ['# 人物\n## 急诊科\n- **林晚**（医生）：翻案\n## 心外科', '人物.md', ['林晚']],
  ['# 孙家\n## 大房\n- 孙二愣：开拖拉机\n## 二房\n- 孙小满：爱哭', '孙家.md', ['孙二愣', '孙小满']],
  [
    '# 周家人（一家子）\n- 爷爷 周满仓：支书\n  - 大儿子 周建国：队长',
    '周家.md',
    ['周满仓', '周建国'],
  ],
  ['# 青云宗\n- 宗旨：除魔\n## 玄清子\n- 性格：护短', '青云宗.md', ['玄清子']],
  ['# 陈默\n外卖员。\n- 林晚：前女友\n- 老周：师父', '陈默.md', ['陈默']],
  ['# 陈默\n外卖员。\n- 十年前，离家\n- 五年前，当兵', '陈默.md', ['陈默']],
  [
    '# 灰港星\n人口十二万。\n| 选手 | 位置 | 年龄 |\n|-|-|-|\n| AX-7-A | 中单 | 3 |',
    '灰港星.md',
    ['AX-7-A'],
  ],
  [
    '# 人物\n| 代号 | 姓名 |\n|-|-|\n| 青瓷 | 顾砚秋 |\n| 雪狐 | ？？ |\n| 渔夫 | 047 |\n## 已牺牲\n- 方敬之（掌柜）：卷二',
    '人物.md',
    ['顾砚秋', '雪狐', '047', '方敬之'],
  ],
  ['# 苏锦\n绣坊当家。\n**人物关系**\n- 沈砚之：未婚夫\n- 秦三娘：对家', '苏锦.md', ['苏锦']],
  ['# 女主人设\n- 外表：短发\n## 穿搭\n棉麻', '人物/女主.md', []],
  ['姓名：季云舒\n身份：修复师\n\n姓名：老楚\n身份：馆长', '人物/角色卡.txt', ['季云舒', '老楚']],
  ['# 人物\n## 扎西\n| 性别 | 男 |\n|-|-|\n| 身份 | 牧民 |', '人物.md', ['扎西']],
  ['# 周砚\n律师。\n| 人物 | 关系 |\n|-|-|\n| 林晚 | 前任 |', '周砚.md', ['周砚']],
  ['# 陈默\n| 时期 | 年龄 | 身份 |\n|-|-|-|\n| 高中 | 17 | 学生 |', '陈默.md', ['陈默']],
  [
    '# 人物\n## 海燕号\n### 尼科（主角）\n## 黑鲷号\n海盗船。\n### 伊内丝',
    '人物.md',
    ['尼科', '伊内丝'],
  ],
  ['# 人物关系表\n| 人物 | 关系 |\n|-|-|\n| 顾砚秋 ↔ 许曼青 | 假夫妻 |', '人物关系表.md', []],
  [
    '# 一营\n## 一连\n| 职务 | 姓名 |\n|-|-|\n| 连长 | 孙大炮 |\n## 二连\n打散了。',
    '一营.md',
    ['孙大炮'],
  ],
  [
    '# 妖探\n- 县衙\n  - 狄九\n    - 不良人\n- 平康坊\n  - 阿蛮\n    - 胡姬',
    '妖探.md',
    ['狄九', '阿蛮'],
  ],
  ['三年二班花名册\n1号 丁小满 爱哭\n2号 方楷 外号方块', '人物/三年二班.txt', []],
  [
    '# 雾都\n**许绮罗** ｜ 28 ｜ 黑客\n换心。\n\n**老猫** ｜ 44 ｜ 掮客',
    '雾都.md',
    ['许绮罗', '老猫'],
  ],
  ['# 宫里\n| 位份 | 闺名 | 宫室 |\n|-|-|-|\n| 贵妃 | 年若蘅 | 翊坤宫 |', '宫里.md', ['年若蘅']],
  ['# 角色\n| | 林知夏 | 陆屿 |\n|-|-|-|\n| 年龄 | 17 | 18 |', '角色.md', ['林知夏', '陆屿']],
  [
    '# 人物\n## 一年级（启蒙班）\n- 田豆豆：爱哭\n## 二年级\n- 石头：话少\n- 马小燕：跑得快',
    '人物.md',
    ['田豆豆', '石头', '马小燕'],
  ],
  ['# 洛恩\n守桥人。\n## 年少\n穷。\n## 高中\n退学。', '洛恩.md', ['洛恩']],
  ['# 人物\n- 掌门：凌霄子\n## 凌霄子\n护短。', '人物.md', ['凌霄子']],
  [
    '# 人物\n- 女主：姜晚柠\n- 爸爸：赌鬼，欠债\n- 弟弟：姜小川',
    '人物.md',
    ['姜晚柠', '爸爸', '姜小川'],
  ],
  ['# 人物\n## 安娜\n- 身份：女巫\n## 已退场\n- 汉斯：猎人', '人物.md', ['安娜', '汉斯']],
  [
    '# 人物\n## 猫猫们\n### 黑米\n## 其他动物\n### 阿黄\n## 其他道具\n### 猫铃',
    '人物.md',
    ['黑米', '阿黄'],
  ],
  ['# 人物\n## [陈默](陈默.md)\n- 身份：快递员', '人物.md', ['陈默']],
  ['# 人物\n## 反派\n| 反派 | 动机 |\n|-|-|\n| 赵无极 | 夺权 |', '人物.md', ['赵无极']],
  ['# 人物\n## 女主师父：玄机子', '人物.md', ['玄机子']],
  ['# 人物\n## 陈默\n### 宿敌\n一直在暗处。', '人物.md', ['陈默']],
  ['# 人物\n## 青云门\n- 玄机子（白发）：爱酒\n- 薇拉（哑巴）', '人物.md', ['玄机子', '薇拉']],
  ['# 女主\n姓名：林晚\n# 男主：陈默', '人物.md', ['林晚', '陈默']],
  ['# 人物\n- 干女儿 周桃：爱笑', '人物.md', ['周桃']],
  ['# 林晚\n- 赵无极、薇拉：旧友\n- 康伯、老吴：仇人', '人物/林晚.md', ['林晚']],
])('the document %j of %s is about %j, in traditional characters too', (text, file, names) => {
  expect(parseCharacters(text, file).map(({ name }) => name)).toEqual(names);
  const read = parseCharacters(inTraditional(text), inTraditional(file));
  expect(read.map(({ name }) => inOneWriting(name))).toEqual(names);
});

test.each([
  ['- 汉斯：猎人，爱喝酒', '猎人'],
  ['| 名字/代号 | 身份（公开） |\n|-|-|\n| 汉斯 | 猎人 |', '猎人'],
  ['- 汉斯（法醫）：話少', '法醫'],
])('%j tells the position', (text, title) => {
  expect(parseCharacters(`# 人物\n${text}`, '人物.md')).toMatchObject([{ name: '汉斯', title }]);
});

test('the documents of a work tell together who somebody is', () => {
  const read = (texts: Readonly<Record<string, string>>) =>
    parsePeople(Object.entries(texts).map(([path, text]) => ({ path, text }))).map(
      ({ facts: _, source, ...person }) => ({ ...person, file: source?.file }),
    );
  const table = '| 姓名 | 代号 | 身份 | 动机 |\n|-|-|-|-|\n';
  const [all, bird, fox] = ['人物/人物总表.md', '人物/麻雀.md', '人物/陆鸣.md'];
  expect(
    read({
      [all]: `# 总表\n${table}| 阿桂 | 麻雀 | 报童 | 糊口 |\n| Fox（陆鸣） | | 中单 | |\n| 老赵（掌柜） | | 厨子 | |\n`,
      [fox]: '# 陆鸣（Fox）\n身份：队长',
      '玩家.md': '## 王建军（老K）\n## 出场人物\n| 姓名 | 身份 |\n|-|-|\n| 老K | 玩家 |',
      [bird]: '---\n动机: 找到[[妈妈|娘]]\n---\n# 麻雀\n- 姓名：阿桂\n',
    }),
  ).toEqual([
    { name: '阿桂', title: '报童', motivation: '找到娘', aliases: ['麻雀'], file: bird },
    { name: 'Fox', title: '队长', aliases: ['陆鸣'], file: fox },
    { name: '老赵', title: '厨子', file: all },
    { name: '王建军', title: '玩家', aliases: ['老K'], file: '玩家.md' },
  ]);
  // What stands below several people is a part of each, and a family is nobody among its own.
  const kinds = '## 灵犀\n月相。\n## 佩剑\n父亲的。';
  const people = read({
    '人物/艾莉丝.md': `# 艾莉丝\n${kinds}`,
    '人物/凯恩.md': `# 凯恩\n${kinds}\n## 薇拉（养女）`,
    '人物/康家/康家.md': '# 康家\n粟特人。\n## 家训\n驼在人在。',
    '人物/康家/康延典.md': '# 康延典\n- 身份：家主',
  });
  expect(people.map(({ name }) => name)).toEqual(['艾莉丝', '凯恩', '康延典']);
});

const PARTS = lines('## 主角：洛恩', '## 反派人物', '### 赵四', '### 配角：钱五', '## 薇拉');

test.each([
  ['# 角色库\n## 配角：刘得中（捕头）、杨金吾', '索引.md', ['刘得中 support', '杨金吾 support']],
  ['姓名：沈知意，26岁', '主角.md', ['沈知意 lead']],
  [`# 角色库\n${PARTS}`, '索引.md', ['洛恩 lead', '赵四 villain', '钱五 support', '薇拉 -']],
  ['## 赵四\n## 主角：洛恩\n## 钱五', '反派.md', ['洛恩 lead', '赵四 villain', '钱五 villain']],
  ['# 赵四\n## 童年', '反派/赵四.md', ['赵四 villain']],
  ['# 赵四（反派）\n## 童年', '赵四.md', ['赵四 villain']],
  ['# 主角团\n## 赵四\n## 钱五', '主角团.md', ['赵四 -', '钱五 -']],
  [
    '# 角色库\n## 赵四\n- 角色定位：反派\n## 配角：钱五\n定位：主角的师父\n## 孙六\n### 基本信息\n定位：主角',
    '索引.md',
    ['孙六 lead', '赵四 villain', '钱五 support'],
  ],
  ['# 赵四\n定位：反派\n## 童年', '赵四.md', ['赵四 villain']],
  [
    '# 人物\n## 洛恩\n身份：男主，船主\n## 薇拉\n身份：男主的师父',
    '人物.md',
    ['洛恩 lead', '薇拉 -'],
  ],
  [
    '# 势力与人物\n## 核心主角\n### 洛恩\n## 反派阵营\n### 赵四\n身份：船主\n## 对手阶梯\n### 第一档',
    '索引.md',
    ['洛恩 lead', '赵四 villain'],
  ],
])('whoever has no part in %j of %s plays the one above', (text, file, people) => {
  const roles = parseCharacters(text, `人物库/${file}`);
  expect(roles.map(({ name, kind = '-' }) => `${name} ${kind}`)).toEqual(people);
});

test('people may stand in the rows of a table', () => {
  const text = lines(
    '# 人物表',
    '| 序号 | 姓名 | 身份 | 性格 |',
    '| --- | --- | --- | --- |',
    '| 1 | 顾霆 | 总裁 | 冷 |',
    '| 2 | **林晚** | 女主，落魄千金 | |',
    '| 3 | 苏苏 | 女主的闺蜜 | |',
    '| 4 | 待定 | 反派 | |',
    '| 5 | 秦曼（反派） | 秘书 | |',
    '| 6 | 沈知遥 | 听物人，女主角 | |',
    '| 7 | 老周 | 船工，救过女主、男主 | |',
  );
  for (const parse of [parseCharacters, parseDramaCharacters]) {
    const people = parse(text, '人物表.md').map(({ name, kind, title }) => [name, kind, title]);
    expect(people.toSorted()).toEqual([
      ['林晚', 'lead', '女主，落魄千金'],
      ['沈知遥', 'lead', '听物人，女主角'],
      ['秦曼', 'villain', '秘书'],
      ['老周', undefined, '船工，救过女主、男主'],
      ['苏苏', undefined, '女主的闺蜜'],
      ['顾霆', undefined, '总裁'],
    ]);
  }
});

test.each([
  ['| 编号 | 姓名 | 职事 |\n|--|--|--|', '| 1 | 赵大河 | 屯长 |', '| 2 | 冯麻子 | 斥候 |'],
  ['| 姓名 | 身份 |\n|--|--|', '| 赵大河 | 屯长 |', '| 冯麻子 | 斥候 |'],
])('people in tables %j may be split by where they live', (headers, one, other) => {
  const text = lines(
    '# 人物',
    '## 柳树屯',
    headers,
    one,
    '## 草原',
    headers,
    '## 北关',
    headers,
    other,
  );
  expect(parseCharacters(text, '人物.md').map(({ name }) => name)).toEqual(['赵大河', '冯麻子']);
  const village = parseCharacters(lines('# 柳树屯', headers, one), '人物/柳树屯.md');
  expect(village.map(({ name }) => name)).toEqual(['赵大河']);
  const witnesses = parseCharacters(
    '# 证人\n| 号 | 证人 | 身份 |\n|--|--|--|\n| 1 | 莫三水 | 船工 |',
    '人物/证人.md',
  );
  expect(witnesses.map(({ name }) => name)).toEqual(['莫三水']);
  const neighbours = parseCharacters(
    '# 街坊\n| 门牌 | 谁 | 欠什么 |\n|--|--|--|\n| 甲一 | 吕半仙 | 三年 |',
    '人物/街坊.md',
  );
  expect(neighbours.map(({ name }) => name)).toEqual(['吕半仙']);
  const cards = '# 人物\n## 陈默\n| 姓名 | 陈默 |\n|--|--|\n| 武器 | 木刀 |\n## 林晚';
  expect(parseCharacters(cards, '人物.md').map(({ name }) => name)).toEqual(['陈默', '林晚']);
});

test('a short drama’s people may stand under numbered headings', () => {
  const text =
    '# 人物关系与人物卡\n## 1. 林晚\n功能位：女主\n## 2. 周浔\n类型：反派\n定位：男二\n## 3. 老赵\n（构思）';
  expect(parseDramaCharacters(text, '03-人物.md')).toMatchObject([
    { name: '林晚', kind: 'lead' },
    { name: '周浔', kind: 'villain' },
    { name: '老赵', status: 'idea' },
  ]);
  const card = '# 林晚\n## 基本信息\n归类：主角\n## 性格\n## 夜班';
  const roles = parseDramaCharacters(card, '人物/林晚.md');
  expect(roles.map(({ name, kind }) => [name, kind])).toEqual([['林晚', 'lead']]);
});

test.each([
  ['C01 沈知意', '沈知意'],
  ['1. C01：沈知意（女主）', '沈知意'],
  ['【CHAR_01】沈知意', '沈知意'],
  ['女主：C01 沈知意', '沈知意'],
  ['沈知意（C01）', '沈知意'],
  ['C02 顾霆 / 男主', '顾霆'],
  ['C03 闺蜜：唐果，25岁', '唐果'],
  ['C01 沈知意、C02 顾霆', '沈知意 顾霆'],
  ['Alice2 Wong', 'Alice2 Wong'],
])('in a short drama %j names %s, and stays known by its heading', (heading, names) => {
  const documents = [
    `# 人物卡\n## ${heading}\n身份：律师`,
    `| 姓名 | 身份 |\n|--|--|\n| ${heading} | 律师 |`,
  ];
  const [cards = [], rows = []] = documents.map((text) => parseDramaCharacters(text, '人物.md'));
  for (const people of [cards, rows]) {
    expect(people.map(({ name }) => name).join(' ')).toBe(names);
  }
  expect(cards[0]?.source?.heading).toBe(heading);
});

test('what stands as it stood is itself, whatever an older program kept of it', () => {
  const rule = (name: string, trait: string, ...facts: string[]) => ({
    key: name,
    name,
    trait,
    facts: [trait, ...facts].join('\n'),
    source: { file: `设定/${name}.md`, heading: name },
  });
  const [fire, tide, part] = [
    '听见第三声必须停下',
    '写错一笔就反噬',
    '四品以上的人才能用',
  ] as const;
  const others = [
    rule('归墟', part, '由另一个人替你付账'),
    rule('雾钟', tide, '喊出去的话隔一年才回来'),
  ];
  const now = [rule('火井', fire, '白塔术', '归墟'), rule('灰潮', tide, '过河'), ...others];
  const texts = ['违背的人会忘记自己名字', '子时以后不许点灯', part, '由另一个人替你付账'];
  const before = [
    rule('火井', fire, '白塔术', '归墟', ...texts),
    rule('灰潮', tide, '过河', '烧不着的灯照不见鬼', fire),
    ...others,
  ];
  const known = knowAgain(now, before);
  expect(now.map((thing) => known.get(thing)?.name)).toEqual(['火井', '灰潮', '归墟', '雾钟']);
});

test('the last chapter is the one being written', () => {
  const files = ['第2章 重逢.md', 'ch001-开端.md', '后记.md', '封面.png'].map((name) => ({ name }));
  expect(parseByFile(chapterOrder(files.map(readChapterName)), '两 字')).toEqual({
    chapter: { number: 0, title: '后记', wordCount: 2 },
    chapterIndex: [
      { number: 1, title: '开端' },
      { number: 2, title: '重逢' },
      { number: 0, title: '后记' },
    ],
  });
});

test('what is known of a chapter stays with it while others come, also those of its own number', () => {
  const read = (...files: readonly (readonly [string, string])[]) =>
    parseByFile(
      chapterOrder(files.map(([volume, name]) => readChapterName({ volume, name }))),
      '两字',
    ) ?? {};
  const first = ['卷一', '第1章.md'] as const;
  const second = ['卷一', '第2章.md'] as const;
  const before = followFiles(read(first), {
    chapter: {
      number: 1,
      title: '渡口',
      wordCount: 9,
      status: 'done',
      pending: [{ label: '对白' }],
    },
  });
  expect(before.chapter).toMatchObject({ title: '渡口', wordCount: 2, status: 'done' });
  const after = followFiles(read(['番外', '后记.md'], ['卷二', '第1章.md'], second, first), before);
  expect(after).toEqual({
    chapter: { id: '卷二/1', number: 1, title: '', wordCount: 2 },
    chapterIndex: [
      { id: '番外/后记', number: 0, title: '后记' },
      { id: '卷一/1', number: 1, title: '渡口', status: 'done' },
      { id: '卷一/2', number: 2, title: '' },
      { id: '卷二/1', number: 1, title: '' },
    ],
  });

  const titled = (...names: string[]) => read(...names.map((name) => ['', name] as const));
  const known = { chapterIndex: [{ number: 5, title: '还伞', status: 'done' as const }] };
  const { chapterIndex } = followFiles(titled('第5章 接桨.md', '第6章 还伞.md'), known);
  expect(chapterIndex?.map(({ status }) => status)).toEqual([undefined, 'done']);

  // Each volume has a prologue, and another volume comes before them.
  const prologue = { number: 0, title: '序' };
  const marked = [
    { id: '第一卷 渡口/序', ...prologue, status: 'done' as const },
    { id: '第二卷 雪夜/序', ...prologue },
  ];
  const volumes = ['第一卷 前传', '第二卷 渡口', '第三卷 雪夜'];
  const now = read(...volumes.map((volume) => [volume, '序.md'] as const));
  const followed = followFiles(now, { chapterIndex: marked }).chapterIndex;
  expect(followed?.map(({ status }) => status)).toEqual([undefined, 'done', undefined]);

  // The chapter that is being written goes, and an undo brings it back.
  const files = ['第5章 接桨.md', '第6章 还伞.md'];
  const said = { title: '还伞', wordCount: 2, number: 6, pending: [{ label: '对白' }] };
  const written = followFiles(titled(...files), { ...titled(...files), chapter: said });
  const undone = followFiles(titled(...files), followFiles(titled('第5章 接桨.md'), written));
  expect(undone.chapter).toEqual(said);
});
