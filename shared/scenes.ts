import { isFilledText, isRecord, type JsonRecord, listOf } from './jsonValues';
import type { ProjectScene } from './records/project';

const PAGE_GROUP_IDS = ['overview', 'setup', 'writing'] as const;
const SOURCE_TYPES = ['files', 'archive'] as const;
const PARSER_TYPES = ['by-file', 'by-heading', 'by-table', 'by-keyvalue'] as const;

export type PageGroupId = (typeof PAGE_GROUP_IDS)[number];

export interface PageGroup {
  readonly id: PageGroupId;
  readonly label: string;
}

export interface ScenePage {
  readonly id: string;
  readonly label: string;
  readonly group: PageGroupId;
  readonly source: (typeof SOURCE_TYPES)[number];
  /** The project folder that feeds the page, with a "/" at its end; empty for none. */
  readonly sourcePath: string;
  readonly parser: (typeof PARSER_TYPES)[number];
  readonly sections: readonly string[];
  readonly order: number;
  readonly enabled: boolean;
}

export interface SceneTargets {
  readonly chapters?: number;
  readonly words?: number;
}

/** The pages that a kind of work has, and where each takes its content from. */
export interface SceneDefinition {
  readonly id: ProjectScene;
  readonly label: string;
  readonly groups: readonly PageGroup[];
  readonly pages: readonly ScenePage[];
  readonly targets?: SceneTargets;
}

export interface PageBinding {
  /** The folder that feeds the page, with a "/" at its end. */
  readonly dirs: readonly string[];
  readonly parser?: string;
  readonly note?: string;
}

/** Where a project keeps the documents of each page, when not in the usual folder. */
export interface ProjectBinding {
  readonly pages: Readonly<Record<string, PageBinding>>;
}

const PAGE_GROUPS: readonly PageGroup[] = [
  { id: 'overview', label: '概览' },
  { id: 'setup', label: '设定' },
  { id: 'writing', label: '写章' },
];

type TableRow = Pick<ScenePage, 'id' | 'label' | 'group' | 'parser'> & Partial<ScenePage>;

const pageTable = (rows: readonly TableRow[]): readonly ScenePage[] =>
  rows.map((row, index) => ({
    source: 'files',
    sourcePath: '',
    sections: [],
    order: index + 1,
    enabled: true,
    ...row,
  }));

const OVERVIEW: TableRow = {
  id: 'overview',
  label: '概览',
  group: 'overview',
  parser: 'by-keyvalue',
  sections: ['头卡', '创作环节', '待办', '写作节奏', '最近变动'],
};

const DEFAULT_PAGES = pageTable([
  OVERVIEW,
  {
    id: 'settings',
    label: '世界观',
    group: 'setup',
    sourcePath: '设计库/',
    parser: 'by-heading',
  },
  {
    id: 'characters',
    label: '人物谱系',
    group: 'setup',
    sourcePath: '人物库/',
    parser: 'by-keyvalue',
  },
  { id: 'plot', label: '剧情大纲', group: 'writing', sourcePath: '剧情库/', parser: 'by-heading' },
  { id: 'manuscript', label: '正文', group: 'writing', sourcePath: '正文/', parser: 'by-file' },
]);

/** A short drama's files find their pages by their role, not by their folder. */
const DRAMA_PAGES = pageTable([
  OVERVIEW,
  { id: 'settings', label: '设定', group: 'setup', parser: 'by-file' },
  { id: 'characters', label: '人物库', group: 'setup', parser: 'by-heading' },
  { id: 'episodes', label: '分集', group: 'setup', parser: 'by-file' },
  { id: 'script', label: '剧本', group: 'writing', parser: 'by-file' },
]);

/** A copy of the built-in table, which its caller may change. */
export function defaultSceneDefinition(scene: ProjectScene = 'novel'): SceneDefinition {
  const isDrama = scene === 'short-drama';
  return structuredClone({
    id: scene,
    label: isDrama ? '短剧剧本' : '小说',
    groups: PAGE_GROUPS,
    pages: isDrama ? DRAMA_PAGES : DEFAULT_PAGES,
  });
}

const isText = (value: unknown): value is string => typeof value === 'string';

const pickString = (value: unknown, fallback: string) => (isText(value) ? value : fallback);
const pickNonEmptyString = (value: unknown, fallback: string) =>
  isFilledText(value) ? value : fallback;
const pickEnum = <T extends string>(value: unknown, allowed: readonly T[], fallback: T): T =>
  allowed.find((candidate) => candidate === value) ?? fallback;
const pickStringArray = (value: unknown, fallback: readonly string[]) =>
  Array.isArray(value) && value.every(isText) ? value : fallback;
const pickOrder = (value: unknown, fallback: number) =>
  typeof value === 'number' && Number.isFinite(value) ? value : fallback;
const pickEnabled = (value: unknown, fallback: boolean) =>
  typeof value === 'boolean' ? value : fallback;

/** Lays the folders that the archive found in the project over the built-in ones. */
export function applySceneBinding(
  definition: SceneDefinition,
  binding?: ProjectBinding | null,
): SceneDefinition {
  const bound: unknown = binding?.pages;
  if (!isRecord(bound)) return definition;
  const pages = definition.pages.map((page) => {
    const entry = Object.hasOwn(bound, page.id) ? bound[page.id] : undefined;
    if (!isRecord(entry)) return page;
    return {
      ...page,
      sourcePath: listOf(entry.dirs).find(isFilledText) ?? page.sourcePath,
      parser: pickEnum(entry.parser, PARSER_TYPES, page.parser),
    };
  });
  return { ...definition, pages };
}

const mergePage = (page: ScenePage, override: JsonRecord): ScenePage => ({
  id: page.id,
  label: pickNonEmptyString(override.label, page.label),
  group: pickEnum(override.group, PAGE_GROUP_IDS, page.group),
  source: pickEnum(override.source, SOURCE_TYPES, page.source),
  sourcePath: pickString(override.sourcePath, page.sourcePath),
  parser: pickEnum(override.parser, PARSER_TYPES, page.parser),
  sections: pickStringArray(override.sections, page.sections),
  order: pickOrder(override.order, page.order),
  enabled: pickEnabled(override.enabled, page.enabled),
});

function mergeTargets(override: unknown, current?: SceneTargets): SceneTargets | undefined {
  if (!isRecord(override)) return current;
  const given = (['chapters', 'words'] as const).flatMap((key) => {
    const value = override[key];
    const isTarget = typeof value === 'number' && Number.isFinite(value) && value > 0;
    return isTarget ? [[key, value] as const] : [];
  });
  return given.length > 0 ? Object.fromEntries(given) : current;
}

/** Lays the author's own scene file over the table. Pages and groups are neither added nor removed. */
export function mergeSceneDefinition(
  definition: SceneDefinition,
  override: unknown,
): SceneDefinition {
  if (!isRecord(override)) return definition;
  const pageOverrides = new Map(
    listOf(override.pages)
      .filter(isRecord)
      .flatMap((entry) => (isFilledText(entry.id) ? [[entry.id.trim(), entry] as const] : [])),
  );
  const groupLabels = new Map(
    listOf(override.groups)
      .filter(isRecord)
      .flatMap(({ id, label }) => (isFilledText(label) ? [[id, label] as const] : [])),
  );
  const targets = mergeTargets(override.targets, definition.targets);
  return {
    id: definition.id,
    label: definition.label,
    groups: definition.groups.map(({ id, label }) => ({ id, label: groupLabels.get(id) ?? label })),
    pages: definition.pages
      .map((page) => mergePage(page, pageOverrides.get(page.id) ?? {}))
      .sort((left, right) => left.order - right.order),
    ...(targets && { targets }),
  };
}

/** A page of the table by its id; one that is switched off counts as well. */
export const findScenePage = (
  { pages }: SceneDefinition,
  pageId: string | null,
): ScenePage | undefined => pages.find(({ id }) => id === pageId);

export const enabledScenePages = ({ pages }: SceneDefinition): readonly ScenePage[] =>
  pages.filter(({ enabled }) => enabled);

/** The page that a work opens on. */
export const firstScenePage = (definition: SceneDefinition): ScenePage | undefined =>
  enabledScenePages(definition).toSorted((a, b) => a.order - b.order)[0];
