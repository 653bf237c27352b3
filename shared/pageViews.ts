import { isRecord, listOf } from './jsonValues';

/** The pages of a novel's archive, in the order of the creative work. */
export const DOMAIN_VIEW_PAGE_IDS = [
  'overview',
  'settings',
  'characters',
  'plot',
  'manuscript',
] as const;

export type DomainViewPageId = (typeof DOMAIN_VIEW_PAGE_IDS)[number];

export const DOMAIN_VIEW_PAGE_LABELS: Readonly<Record<DomainViewPageId, string>> = {
  overview: '概览',
  settings: '世界观',
  characters: '人物谱系',
  plot: '剧情大纲',
  manuscript: '正文',
};

/** The rows of the overview's head card, from top to bottom. */
export const OVERVIEW_VIEW_FIELD_IDS = ['name', 'storyLine', 'genre'] as const;

export type HeroFieldId = (typeof OVERVIEW_VIEW_FIELD_IDS)[number];

export interface HeroFieldSpec {
  readonly id: HeroFieldId;
  readonly label: string;
  readonly guidance: string;
  readonly exclude: string;
  /** 0 stands for no limit. */
  readonly maxChars: number;
}

export const OVERVIEW_HERO_FIELD_SPECS: readonly HeroFieldSpec[] = [
  {
    id: 'name',
    label: '小说名称',
    guidance: '作品的正式书名，例如「雾渡长河」',
    exclude: '不带书名号和作者名，不写「待定」「候选」之类的状态词',
    maxChars: 40,
  },
  {
    id: 'storyLine',
    label: '小说简介',
    guidance: '用三到五句话的一段文字说清这本书讲什么',
    exclude: '不写作者的自我评价，不写并列的宣传口号',
    maxChars: 220,
  },
  {
    id: 'genre',
    label: '小说 tag',
    guidance: '题材与类型标签，例如「玄幻 · 宗门 · 群像」或「都市 · 悬疑」',
    exclude: '只写题材和类型，不写文风、手法和写作规则',
    maxChars: 40,
  },
];

export interface ListLimitSpec {
  readonly maxItems: number;
  /** Code points of one entry. */
  readonly maxChars: number;
}

export const DEFAULT_TODO_LIMIT = 4;
export const DEFAULT_CHANGE_LIMIT = 5;

export const OVERVIEW_LIST_LIMITS: ReadonlyMap<string, ListLimitSpec> = new Map([
  ['todos', { maxItems: DEFAULT_TODO_LIMIT, maxChars: 30 }],
  ['changes', { maxItems: DEFAULT_CHANGE_LIMIT, maxChars: 60 }],
]);

/** No list is ever without an end. */
export const FALLBACK_LIST_LIMIT: ListLimitSpec = { maxItems: 5, maxChars: 30 };

export const listLimitOf = (sectionId: string): ListLimitSpec =>
  OVERVIEW_LIST_LIMITS.get(sectionId) ?? FALLBACK_LIST_LIMIT;

export interface DomainSectionSpec {
  readonly id: string;
  readonly label: string;
  readonly guidance: string;
  /** Who fills the section: the agent's updates, or the program's own counting. */
  readonly writer: 'agent' | 'script';
  readonly maxItems?: number;
}

export const OVERVIEW_SECTION_SPECS: readonly DomainSectionSpec[] = [
  {
    id: 'hero',
    label: '项目介绍',
    guidance: '这本书的身份：封面、书名、简介和标签',
    writer: 'agent',
  },
  {
    id: 'stages',
    label: '创作环节',
    guidance: '五个创作环节各走到哪一步，按项目文件夹里有没有对应产出判断',
    writer: 'script',
  },
  {
    id: 'todos',
    label: '建议下一步 · 待办',
    guidance: '三到四条提示，分两组：接着最近一次对话的建议，和对整个项目的建议',
    writer: 'agent',
    maxItems: DEFAULT_TODO_LIMIT,
  },
  {
    id: 'rhythm',
    label: '写作节奏',
    guidance: '连续更新天数、总章数、今日字数和本月热力图',
    writer: 'script',
  },
  {
    id: 'changes',
    label: '产出记录',
    guidance: '技能记在 `状态.md`「最近产出」一节里的产出，新的在前',
    writer: 'script',
    maxItems: DEFAULT_CHANGE_LIMIT,
  },
];

export const SETTINGS_SECTION_SPECS: readonly DomainSectionSpec[] = [
  {
    id: 'rules',
    label: '正典设定',
    guidance:
      '世界的主规则和子规则；程序已按 `设计库` 文档的标题层级给出骨架，你补每条规则的含义和完整内容；地图文档不算正典设定，归世界地图',
    writer: 'agent',
  },
  {
    id: 'map',
    label: '世界地图',
    guidance:
      '分区、势力和分区关系：每个分区的名称、说明、所属势力，地标的名称和说明，以及分区之间的关系；不写颜色和坐标；可以取自 `设计库` 的地图文档；没有可展示的内容时 `state` 写 "none"，页面显示空状态',
    writer: 'agent',
  },
  {
    id: 'history',
    label: '世界历史',
    guidance: '世界历史的时间线，每条写时间点和说明；没有时 `state` 写 "none"，页面显示空状态',
    writer: 'agent',
  },
  {
    id: 'addSetting',
    label: '＋ 新增设定',
    guidance: '引导卡，提示作者在对话里说「加一条设定」；这里什么都不用写',
    writer: 'script',
  },
];

export const CHARACTERS_SECTION_SPECS: readonly DomainSectionSpec[] = [
  {
    id: 'roles',
    label: '人物库',
    guidance:
      '人物条目；程序已从 `人物库` 的键值行给出姓名、身份、动机和弧光，你补归类（主角、配角、反派或构思）、正典还是构思，以及人物弧光',
    writer: 'agent',
  },
  {
    id: 'relations',
    label: '关系谱系',
    guidance:
      '人物关系图；以主角为中心的节点坐标和阵营方框由程序计算，你补关系类型（正典或构思）、阵营成员和阵营的顺序（颜色按顺序取）',
    writer: 'agent',
  },
];

export const PLOT_SECTION_SPECS: readonly DomainSectionSpec[] = [
  {
    id: 'outline',
    label: '大纲层级',
    guidance:
      '先卷纲，后幕纲；程序已从 `剧情库` 的文档给出卷和幕，卷内文档（卷纲、需求 brief）放在该卷的 docs 下；你补卷名、卷目标、卷级敌人、卷末兑现，以及每幕的说明和所含章号',
    writer: 'agent',
  },
  {
    id: 'lines',
    label: '剧情线',
    guidance:
      '每卷的剧情线：线名、主线还是支线、主干概述，以及伏笔的埋设章、计划回收章、当前状态、内容和处理建议；章号只从文档里取，不编造',
    writer: 'agent',
  },
];

export const MANUSCRIPT_SECTION_SPECS: readonly DomainSectionSpec[] = [
  {
    id: 'desk',
    label: '正文台',
    guidance:
      '章节列表、编辑器和本章大纲三栏合一；章节列表和字数由程序计算，你补章纲要点、章节状态（已定稿或进行中）和待审提示',
    writer: 'agent',
  },
];

export const PAGE_SECTION_SPECS: Readonly<Record<DomainViewPageId, readonly DomainSectionSpec[]>> =
  {
    overview: OVERVIEW_SECTION_SPECS,
    settings: SETTINGS_SECTION_SPECS,
    characters: CHARACTERS_SECTION_SPECS,
    plot: PLOT_SECTION_SPECS,
    manuscript: MANUSCRIPT_SECTION_SPECS,
  };

export interface DomainViewSection {
  readonly id: string;
  /** The rows of the head card to show; only on `hero`. */
  readonly fields?: readonly HeroFieldId[];
  readonly limit?: number;
}

export interface DomainViewPage {
  readonly sections: readonly DomainViewSection[];
}

/** An ordered choice of each page's sections. What a page leaves out follows in the usual order. */
export type DomainView = Readonly<Partial<Record<DomainViewPageId, DomainViewPage>>>;

const defaultView = (page: DomainViewPageId): DomainViewPage => ({
  sections: PAGE_SECTION_SPECS[page].map(({ id, maxItems }) => ({
    id,
    ...(id === 'hero' && { fields: OVERVIEW_VIEW_FIELD_IDS }),
    ...(maxItems && { limit: maxItems }),
  })),
});

export const DEFAULT_DOMAIN_VIEW: Readonly<Record<DomainViewPageId, DomainViewPage>> = {
  overview: defaultView('overview'),
  settings: defaultView('settings'),
  characters: defaultView('characters'),
  plot: defaultView('plot'),
  manuscript: defaultView('manuscript'),
};

const heroFields = (value: unknown): readonly HeroFieldId[] => {
  const named = new Set(listOf(value));
  const fields = [...named].flatMap(
    (id) => OVERVIEW_VIEW_FIELD_IDS.find((field) => field === id) ?? [],
  );
  return fields.length > 0 ? fields : OVERVIEW_VIEW_FIELD_IDS;
};

/** Out of range is no limit at all, rather than the nearest one that is allowed. */
function listLimit(value: unknown): number | undefined {
  const limit = typeof value === 'number' ? Math.floor(value) : 0;
  return limit >= 1 && limit <= 50 ? limit : undefined;
}

export function normalizeDomainViewPageFor(
  value: unknown,
  specs: readonly DomainSectionSpec[],
): DomainViewPage | undefined {
  if (!isRecord(value)) return undefined;
  const sections = new Map<string, DomainViewSection>();
  for (const entry of listOf(value.sections)) {
    const spec = isRecord(entry) ? specs.find(({ id }) => id === entry.id) : undefined;
    if (!isRecord(entry) || !spec || sections.has(spec.id)) continue;
    const limit = spec.maxItems ? listLimit(entry.limit) : undefined;
    sections.set(spec.id, {
      id: spec.id,
      ...(spec.id === 'hero' && { fields: heroFields(entry.fields) }),
      ...(limit && { limit }),
    });
  }
  return sections.size > 0 ? { sections: [...sections.values()] } : undefined;
}

export function normalizeDomainView(value: unknown): DomainView | undefined {
  if (!isRecord(value)) return undefined;
  const pages = DOMAIN_VIEW_PAGE_IDS.flatMap((id) => {
    const page = normalizeDomainViewPageFor(value[id], PAGE_SECTION_SPECS[id]);
    return page ? [[id, page] as const] : [];
  });
  return pages.length > 0 ? Object.fromEntries(pages) : undefined;
}

/** What a page shows, in order: always all of its sections, each once. */
export function resolveDomainViewSections(
  view: DomainView | null | undefined,
  page: DomainViewPageId,
): readonly DomainViewSection[] {
  const declared =
    normalizeDomainViewPageFor(view?.[page], PAGE_SECTION_SPECS[page])?.sections ?? [];
  const others = DEFAULT_DOMAIN_VIEW[page].sections.filter(
    (section) => !declared.some(({ id }) => id === section.id),
  );
  return [...declared, ...others];
}

export const resolveOverviewViewSections = (view: DomainView | null | undefined) =>
  resolveDomainViewSections(view, 'overview');

/** A request can shorten a list, never lengthen it. */
export function capListItems<T>(
  items: readonly T[],
  sectionId: string,
  requested?: number,
): { readonly items: readonly T[]; readonly hidden: number } {
  const { maxItems } = listLimitOf(sectionId);
  const isRequest = requested !== undefined && Number.isFinite(requested) && requested >= 1;
  const shown = items.slice(0, isRequest ? Math.min(Math.floor(requested), maxItems) : maxItems);
  return { items: shown, hidden: items.length - shown.length };
}

export function clampText(text: string | null | undefined, maxChars: number): string {
  const characters = [...(text ?? '')];
  return maxChars > 0 && characters.length > maxChars
    ? `${characters.slice(0, maxChars).join('')}…`
    : (text ?? '');
}

export const findHeroFieldSpec = (id: string): HeroFieldSpec | undefined =>
  OVERVIEW_HERO_FIELD_SPECS.find((spec) => spec.id === id);

export const findDomainSectionSpec = (
  page: DomainViewPageId,
  id: string,
): DomainSectionSpec | undefined => PAGE_SECTION_SPECS[page].find((spec) => spec.id === id);

export const findOverviewSectionSpec = (id: string) => findDomainSectionSpec('overview', id);
