import { DEFAULT_DOMAIN_VIEW } from '../../../shared/pageViews';

const ruleSource = { file: '设计库/世界规则.md', heading: '河的规矩' };

/** One sample of everything that the agent may report, about a book that does not exist. */
export const exampleReport = {
  profile: {
    name: '雾渡长河',
    oneLine: '守桥人替一条会记账的河讨债',
    genre: '玄幻 · 群像',
    storyLine:
      '洛恩守着一座会记账的桥，过河的人都要留下一样东西。父亲欠下的债落到他头上，他必须在灯灭之前找回第一笔账。',
    styleDna: ['冷峻克制'],
    sources: [{ file: '状态.md', heading: 'book_name' }],
  },
  settings: {
    rules: [
      {
        title: '河的规矩',
        note: '过河要留一样东西。',
        subrules: [{ title: '留下的东西不能要回', note: '一旦离手，便归河。', source: ruleSource }],
        source: ruleSource,
      },
    ],
    map: {
      state: 'has',
      summary: '一条大河分开南北两岸，桥是唯一的通路。',
      factions: [
        { key: 'north', label: '北岸灯会', note: '掌管桥上的灯' },
        { key: 'south', label: '南岸船帮', note: '掌管渡船' },
      ],
      regions: [
        {
          key: 'bridge',
          name: '长桥',
          note: '两岸之间唯一的桥',
          faction: 'north',
          landmarks: [
            { name: '桥头城', kind: 'city', note: '守桥人的住处' },
            { name: '第七只石狮子', kind: 'pin', status: 'idea' },
          ],
        },
        { key: 'harbour', name: '旧渡口', note: '船帮的老巢', faction: 'south' },
      ],
      links: [{ from: 'bridge', to: 'harbour', type: '对峙' }],
    },
    history: { state: 'has', timeline: [{ at: '三十年前', text: '河第一次记账' }] },
  },
  characters: {
    roles: [
      {
        name: '洛恩',
        kind: 'lead',
        status: 'canon',
        arc: '从守桥的人，变成敢过河的人。',
        relations: [{ target: '陆崇山', type: '债主', status: 'canon' }],
      },
      { name: '陆崇山', kind: 'villain', status: 'canon' },
      { name: '影子', kind: 'idea', status: 'idea' },
    ],
    factions: [
      { key: 'keepers', label: '守桥人', members: ['洛恩'] },
      { key: 'boatmen', label: '船帮', members: ['陆崇山'] },
    ],
  },
  plot: {
    volumes: [
      {
        id: 'vol1',
        subtitle: '灯灭',
        goal: '守住第一座桥',
        enemy: '陆崇山',
        climax: '洛恩第一次过河',
        acts: [{ id: 'vol1-act1', note: '桥上的灯第一次熄灭', chapters: ['第 1-5 章'] }],
      },
    ],
    lines: [
      {
        id: 'vol1-line1',
        volumeId: 'vol1',
        name: '父亲的债',
        kind: 'main',
        summary: '洛恩查清父亲欠了河什么。',
        fores: [
          {
            id: 'f1',
            title: '河底的灯',
            inChapter: '第 3 章 埋设',
            outChapter: '第 18 章 回收（计划）',
            overdue: true,
          },
        ],
      },
    ],
    foreshadows: [
      {
        id: 'f1',
        title: '河底的灯',
        state: 'overdue',
        inChapter: '第 3 章 埋设',
        outChapter: '第 18 章 回收（计划）',
        content: '河底一直亮着一盏没人点的灯。',
        line: '父亲的债',
        relatedSetting: '河的规矩',
        advice: '两章之内让洛恩看见那盏灯。',
      },
    ],
  },
  manuscript: {
    chapter: {
      number: 15,
      title: '灯匠的影子',
      status: 'writing',
      pending: [
        { label: '对白待审', count: 2 },
        { label: '设定待核对', count: 1 },
      ],
    },
    chapterIndex: [{ number: 15, title: '灯匠的影子', status: 'writing' }],
  },
  view: DEFAULT_DOMAIN_VIEW,
  todos: [
    {
      label: '续写第 15 章的结尾',
      note: '本轮对话建议',
      scope: 'short',
      targetPage: 'manuscript',
      prompt: '接着第 15 章写完洛恩和灯匠的对话，停在灯亮起来的那一刻。',
    },
    {
      label: '补齐影子的人物弧光',
      note: '项目长期',
      scope: 'long',
      targetPage: 'characters',
      prompt: '为「影子」写一份人物卡，说清它想要什么、怕什么。',
    },
  ],
  cover: '成品/封面/书名-v1.png',
};
