import { stripFileExtension } from '../../../lib/manuscript';
import { parseCharacterSections } from '../../../lib/script';
import { baseName } from '../../../shared/paths';
import type { ArchiveRole, RoleKind } from '../../../shared/records/archive';
import { type HeadingNode, parseByHeading } from './headings';
import { firstValue, type KeyValueRow, parseKeyValues } from './keyValues';

const ROLE_FIELD_ALIASES = {
  name: ['名字', '姓名', '名称', 'name'],
  title: ['身份', '定位', '头衔', '职业', 'title'],
  motivation: ['动机', '目标', '诉求', 'motivation'],
  arc: ['弧光', '弧线', '成长', 'arc'],
};

/** Headings of a group or a list, not of a person. */
const CHARACTER_CONTAINER_NAME =
  /(?:角色|人物|成员|名录|档案|索引|一览|总览|总表|库|卡|们|团|组|队)$/;

/** Sections that hold no people, whatever stands under them. */
const CHARACTER_SECTION_BLOCK =
  /^(?:(?:[一二三四五六七八九十百]+|[0-9]+)[、.．]\s*)?(?:对手|劲敌|势力|阵营|派系|人物关系|关系谱|关系总览|背景|附录|设定|备注|其他|目录|反派(?:阵营|敌梯|势力|阶梯|团队|档位|集团|组织|谱)|第(?:[一二三四五六七八九十]+|[0-9]+)档)/;

/** Parts of the description of one person. */
const PERSON_SECTION =
  /^(?:(?:基本|基础|个人)(?:信息|资料|情况|简介|设定)|一句话|标签|身份|定位|外貌|外形|外表|形象|长相|性格|个性|气质|能力|技能|修为|武功|金手指|经历|身世|生平|过往|动机|想要|欲望|恐惧|害怕|弱点|秘密|(?:人物|成长)?弧[光线]|成长|台词|对白|口头禅|语言|说话|习惯|爱好)/;

const HEADING_NUMBER = /^(?:[一二三四五六七八九十百]+|[0-9]+(?:\.[0-9]+)?)\s*[、.．)）]/;

const ROLE_LABEL =
  /^(主角卡|配角卡|重要配角|次要配角|大女主|男主角?|女主角?|主角|(?:配角|反派)(?:[A-Za-z0-9](?![A-Za-z0-9]))?)\s*([:：]|[·•|｜\-—–]+)?\s*/;

const BRACKETS = /[（(]([^）)]*)[）)]/g;

const withoutNumber = (title: string) => title.trim().replace(HEADING_NUMBER, '').trim();

const cleanName = (text: string) =>
  text
    .replace(/[（(].*$/s, '')
    .replace(/[）)]/g, '')
    .trim();

function fieldsOf(rows: readonly KeyValueRow[]) {
  const title = firstValue(rows, ROLE_FIELD_ALIASES.title);
  const motivation = firstValue(rows, ROLE_FIELD_ALIASES.motivation);
  const arc = firstValue(rows, ROLE_FIELD_ALIASES.arc);
  return { ...(title && { title }), ...(motivation && { motivation }), ...(arc && { arc }) };
}

const fileNameOf = (path: string) => stripFileExtension(baseName(path));

/** A document, or a part of one, that describes a single person. */
function parseByKeyValue(text: string, file: string, knownName?: string): ArchiveRole {
  const rows = parseKeyValues(text);
  const name = knownName ?? firstValue(rows, ROLE_FIELD_ALIASES.name) ?? fileNameOf(file);
  return { name, ...fieldsOf(rows), source: { file, heading: name } };
}

function kindOf(text: string): RoleKind | undefined {
  if (/主角|男主|女主/.test(text)) return 'lead';
  if (/反派|宿敌/.test(text)) return 'villain';
  return text.includes('配') ? 'support' : undefined;
}

function roleFromHeading({ title, source, body = '' }: HeadingNode): ArchiveRole | undefined {
  if (CHARACTER_SECTION_BLOCK.test(title)) return undefined;
  const heading = withoutNumber(title);
  const [labelText = '', label, separator = ':'] = ROLE_LABEL.exec(heading) ?? [];
  const text = heading.slice(labelText.length);
  const bracketNote = [...text.matchAll(BRACKETS)][0]?.[1] ?? '';
  const bracketName = (bracketNote.trim().split(/[·•|｜/,，]/)[0] ?? '').trim();
  const outside = text.replace(BRACKETS, '').trim();
  // "配角A：老刑警（陆崇山）" has the name in brackets, "薇拉（猎队领队）" the position.
  const isNameInBrackets = Boolean(label && bracketName) && /[:：]/.test(separator);
  const beforeColon = (outside.split(/[:：]/)[0] ?? '').trim();
  const name = cleanName(isNameInBrackets ? bracketName : beforeColon || outside);
  if (!name || CHARACTER_CONTAINER_NAME.test(name) || CHARACTER_SECTION_BLOCK.test(name)) {
    return undefined;
  }
  const position = isNameInBrackets ? outside : bracketName;
  const kind = kindOf(label ?? outside);
  return {
    name,
    source,
    ...(position && { title: position }),
    ...(kind && { kind }),
    ...fieldsOf(parseKeyValues(body)),
  };
}

const isGroup = ({ title }: HeadingNode) => CHARACTER_CONTAINER_NAME.test(withoutNumber(title));
const isPersonSection = ({ title }: HeadingNode) => PERSON_SECTION.test(withoutNumber(title));

function collectRoles(node: HeadingNode): ArchiveRole[] {
  if (CHARACTER_SECTION_BLOCK.test(node.title) || isPersonSection(node)) return [];
  const role = isGroup(node) ? undefined : roleFromHeading(node);
  return role ? [role] : node.children.flatMap(collectRoles);
}

/** The first person of each name; leads come first, since the relation graph centres on one. */
function dedupeRoles(roles: readonly ArchiveRole[]): ArchiveRole[] {
  const names = roles.map(({ name }) => name);
  const unique = roles.filter(({ name }, index) => names.indexOf(name) === index);
  const isLead = ({ kind }: ArchiveRole) => kind === 'lead';
  return [...unique.filter(isLead), ...unique.filter((role) => !isLead(role))];
}

/** "剧档案 · 卡恩（一次性）" is about 卡恩; so is any heading that names the file. */
function nameFromDocTitle(title: string, file: string): string {
  const fileName = fileNameOf(file);
  const partsOf = (separator: RegExp) => title.split(separator).map(cleanName).filter(Boolean);
  if (partsOf(/[·•|｜:：\-—–]/).includes(fileName)) return fileName;
  const parts = partsOf(/[·•|｜]/);
  return parts[1] ?? parts[0] ?? fileName;
}

const isPersonName = (name: string) => name !== '' && !CHARACTER_CONTAINER_NAME.test(name);
const isOwnName = (name: string) =>
  isPersonName(name) && !/设定|角色|人物|[主配]角|反派/.test(name);

/** Whose description the document is, when it is that of one person. */
function findOnlyPerson({ children, body = '' }: HeadingNode, name: string, file: string) {
  if (children.some(isGroup)) return undefined;
  if (children.some(isPersonSection)) return [name, fileNameOf(file)].find(isOwnName);
  const isDescribed = Object.keys(fieldsOf(parseKeyValues(body))).length > 0;
  return isDescribed && isOwnName(name) ? name : undefined;
}

/** The people of a novel's character document: an index of many, or the file of one. */
export function parseCharacters(text: string, file: string): ArchiveRole[] {
  const top = parseByHeading(text, file)[0];
  if (!top) return [parseByKeyValue(text, file)];
  const name = nameFromDocTitle(top.title, file);
  const only = findOnlyPerson(top, name, file);
  if (only) return [parseByKeyValue(text, file, only)];
  const roles = dedupeRoles(top.children.flatMap(collectRoles));
  if (roles.length > 0) return roles;
  return isPersonName(name) ? [parseByKeyValue(text, file, name)] : [];
}

const DRAMA_CONTAINER_NAME = /(?:角色|人物|关系|成员|名录|档案|索引|一览|总览|总表|库|卡)$/;

const DRAMA_KIND_KEYS = ['归类', '类型', '角色类型', 'kind'];

const DRAMA_KIND_BY_LABEL: ReadonlyMap<string, RoleKind> = new Map([
  ['主角', 'lead'],
  ['女主', 'lead'],
  ['男主', 'lead'],
  ['lead', 'lead'],
  ['配角', 'support'],
  ['support', 'support'],
  ['反派', 'villain'],
  ['villain', 'villain'],
  ['构思', 'idea'],
  ['idea', 'idea'],
]);

/** How a card says what part its person plays. */
function partOf(card: string): Pick<ArchiveRole, 'kind' | 'status'> {
  const label = firstValue(parseKeyValues(card), DRAMA_KIND_KEYS) ?? '';
  const kind = DRAMA_KIND_BY_LABEL.get(label);
  if (kind) return { kind };
  return card.includes('构思') ? { status: 'idea' } : {};
}

/** The people of a short drama's document, where each may stand under a heading of the second level. */
export function parseDramaCharacters(text: string, file: string): ArchiveRole[] {
  const direct = parseCharacters(text, file);
  const sections = parseCharacterSections(text);
  const cards = sections.filter(({ name }) => !PERSON_SECTION.test(name));
  const isOfOne = direct.length === 1 && cards.length < sections.length;
  const isOfGroup = direct.length === 1 && DRAMA_CONTAINER_NAME.test(direct[0]?.name ?? '');
  if (!isOfOne && (cards.length > direct.length || (isOfGroup && cards.length > 0))) {
    return cards.map(({ name, content }) => ({
      ...parseByKeyValue(content, file, name),
      ...partOf(content),
    }));
  }
  const cardOf = (role: ArchiveRole) => cards.find(({ name }) => name === role.name)?.content;
  return direct.map((role) => ({
    ...partOf((isOfOne ? text : cardOf(role)) ?? ''),
    ...role,
  }));
}
