import { isRecord, listOf } from '../../../shared/jsonValues';
import { type ProjectSiteEditError, resolveProjectSitePath } from './archivePaths';

/** What a part of the archive holds, in the words that the agent reads. */
export interface CatalogEntry {
  readonly label: string;
  /** Each field with its form; those that a good entry always has end in "*". */
  readonly fields: string;
  /** Those of the fields whose rows have paths of their own. */
  readonly children?: readonly string[];
}

const FIELD_CATALOG = {
  profile: {
    label: '头卡',
    fields:
      'name:text* oneLine:text genre:text storyLine:text styleDna:text[] tags:text[] sources:{file,heading}[]',
  },
  todos: {
    label: '下一步待办',
    fields:
      'label:text* note:text scope:short|long targetPage:overview|settings|characters|plot|manuscript|episodes|script|shots prompt:text',
  },
  view: {
    label: '页面装配',
    fields: 'overview:object settings:object characters:object plot:object manuscript:object',
  },
  cover: { label: '封面', fields: 'text' },
  rules: {
    label: '正典设定',
    fields: 'title:text* note:text detail:text subrules:list source:{file,heading}',
    children: ['subrules'],
  },
  factions: { label: '势力', fields: 'key:text* label:text note:text' },
  regions: {
    label: '分区',
    fields: 'key:text* name:text* note:text faction:text landmarks:list',
    children: ['landmarks'],
  },
  links: { label: '分区关系', fields: 'from:text* to:text* type:text status:canon|idea' },
  timeline: { label: '世界历史', fields: 'at:text* text:text*' },
  roles: {
    label: '人物库',
    fields:
      'name:text* kind:lead|support|villain|idea* status:canon|idea* title:text motivation:text arc:text relations:list source:{file,heading}',
    children: ['relations'],
  },
  roleFactions: { label: '阵营', fields: 'key:text* label:text* members:text[]' },
  volumes: {
    label: '卷',
    fields:
      'id:text* title:text* subtitle:text goal:text enemy:text climax:text foreshadows:text[] acts:list docs:list',
    children: ['acts', 'docs'],
  },
  lines: {
    label: '剧情线',
    fields: 'id:text volumeId:text* name:text* kind:main|sub summary:text fores:list',
  },
  foreshadows: {
    label: '伏笔',
    fields:
      'id:text title:text* state:overdue|progress|planned inChapter:text outChapter:text content:text line:text relatedSetting:text advice:text',
  },
  chapter: {
    label: '当前章',
    fields: 'number:number* title:text wordCount:number status:done|writing pending:list',
  },
  chapterIndex: { label: '全章清单', fields: 'number:number* title:text status:done|writing' },
  drama: { label: '短剧阶段', fields: 'statusNote:text decisions:list' },
} satisfies Record<string, CatalogEntry>;

export interface ArchiveBlock {
  readonly page: string;
  readonly id: string;
  readonly path: string;
  readonly entry: CatalogEntry;
  readonly kind: 'object' | 'rows' | 'text';
  /** Which member names a row; rows without one go by their position. */
  readonly identity?: string;
}

const block = (
  page: string,
  path: string,
  entry: CatalogEntry,
  kind: ArchiveBlock['kind'],
  identity?: string,
): ArchiveBlock => {
  const id = path.replace(new RegExp(`^/(?:archive/)?(?:${page}/)?`), '').replaceAll('/', '.');
  return { page, id, path, entry, kind, ...(identity && { identity }) };
};

const { profile, todos, view, cover, rules, factions, regions, links, timeline } = FIELD_CATALOG;
const { roles, roleFactions, volumes, lines, foreshadows, chapter, chapterIndex, drama } =
  FIELD_CATALOG;

/** Every part of the archive that can be read and changed by its path. */
export const ARCHIVE_BLOCKS: readonly ArchiveBlock[] = [
  block('overview', '/archive/profile', profile, 'object'),
  block('overview', '/todos', todos, 'rows'),
  block('overview', '/view', view, 'object'),
  block('overview', '/cover', cover, 'text'),
  block('settings', '/archive/settings/rules', rules, 'rows', 'title'),
  block('settings', '/archive/settings/map/factions', factions, 'rows', 'key'),
  block('settings', '/archive/settings/map/regions', regions, 'rows', 'key'),
  block('settings', '/archive/settings/map/links', links, 'rows'),
  block('settings', '/archive/settings/history/timeline', timeline, 'rows'),
  block('characters', '/archive/characters/roles', roles, 'rows', 'name'),
  block('characters', '/archive/characters/factions', roleFactions, 'rows', 'key'),
  block('plot', '/archive/plot/volumes', volumes, 'rows', 'id'),
  block('plot', '/archive/plot/lines', lines, 'rows'),
  block('plot', '/archive/plot/foreshadows', foreshadows, 'rows'),
  block('manuscript', '/archive/manuscript/chapter', chapter, 'object'),
  block('manuscript', '/archive/manuscript/chapterIndex', chapterIndex, 'rows', 'number'),
  block('drama', '/drama', drama, 'object'),
];

export interface CatalogField {
  readonly name: string;
  readonly form: string;
  readonly isRequired: boolean;
}

export const fieldsOf = ({ fields }: CatalogEntry): CatalogField[] =>
  fields.split(' ').flatMap((field) => {
    const [, name, form = '', mark] = /^([^:]+):(.+?)(\*?)$/.exec(field) ?? [];
    return name ? [{ name, form, isRequired: mark === '*' }] : [];
  });

/** A page that meets a record where it expects a text, or the other way round, cannot be shown at all. */
function hasForm(value: unknown, form: string): boolean {
  if (value === undefined || value === null) return true;
  if (form === 'list') return Array.isArray(value) && value.every(isRecord);
  if (form.endsWith('[]')) {
    return Array.isArray(value) && value.every((item) => hasForm(item, form.slice(0, -2)));
  }
  return form === 'object' || form.startsWith('{') ? isRecord(value) : typeof value !== 'object';
}

const FORM_NAMES = { object: '一个对象', rows: '由对象组成的列表', text: '一段文字' };
const FORMS = { object: 'object', rows: 'list', text: 'text' };

function blockFaults(domain: unknown, { path, entry, kind }: ArchiveBlock): ProjectSiteEditError[] {
  const value = resolveProjectSitePath(domain, path);
  const isText = kind !== 'text' || value === undefined || typeof value === 'string';
  if (!isText || !hasForm(value, FORMS[kind])) {
    return [{ path, error: `这里只能是${FORM_NAMES[kind]}` }];
  }
  const items = kind === 'rows' ? listOf(value) : [value];
  const wrong = fieldsOf(entry).filter(({ name, form }) =>
    items.some((item) => isRecord(item) && !hasForm(item[name], form)),
  );
  return wrong.map(({ name, form }) => ({ path, error: `字段 ${name} 的形状应为 ${form}` }));
}

const CONTAINERS = new Set([
  '/binding',
  '/binding/pages',
  ...ARCHIVE_BLOCKS.flatMap(({ path }) => path.slice(0, path.lastIndexOf('/')) || []),
]);

/** Where the archive has a form that its readers cannot take. */
export function findFormFaults(domain: unknown): ProjectSiteEditError[] {
  const containers = [...CONTAINERS].filter(
    (path) => !hasForm(resolveProjectSitePath(domain, path), 'object'),
  );
  return [
    ...containers.map((path) => ({ path, error: `这里只能是${FORM_NAMES.object}` })),
    ...ARCHIVE_BLOCKS.flatMap((archiveBlock) => blockFaults(domain, archiveBlock)),
  ];
}
