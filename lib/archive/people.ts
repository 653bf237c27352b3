import { ROLE_KINDS } from '../../shared/characterGraph';
import { groupBy } from '../../shared/groupBy';
import { baseName } from '../../shared/paths';
import type { ArchiveRole, RoleKind } from '../../shared/records/archive';
import { simplified } from '../../shared/simplified';
import { stripFrontMatter } from '../frontMatter';
import { stripFileExtension } from '../manuscript';
import { parseMarkdownTables } from '../script';
import { type HeadingNode, parseByHeading } from './headings';
import { firstValue, type KeyValueRow, parseKeyValues } from './keyValues';
import {
  holdsNobody,
  isGroup,
  isOfOpponents,
  isPart,
  isPersonName,
  isPersonSection,
  type PersonHeading,
  partIn,
  partOfMany,
  plainTitle,
  readPersonHeading,
  readPersonHeadings,
  withoutPersonIds,
} from './personNames';
import { factsIn } from './told';

/** What tells either the part that somebody plays, or the position. */
const POSITION = ['定位', '角色定位', '人物定位'];
const ROLE_FIELD_ALIASES = {
  name: ['名字', '姓名', '名称', 'name'],
  title: ['身份', '身分', ...POSITION, '头衔', '职业', 'title'],
  motivation: ['动机', '目标', '诉求', '欲望', '要什么', 'motivation'],
  arc: ['弧光', '弧线', '成长', 'arc'],
};

/** A person, and all that the document says of this one. */
interface Card {
  readonly role: ArchiveRole;
  readonly text: string;
  /** What everybody plays in its document, or below its heading. */
  readonly part?: RoleKind;
}

/** The part that stands nearest above a person counts. */
const playing = (part: RoleKind | undefined, cards: readonly Card[]): Card[] =>
  cards.map((card) => ({ ...(part && { part }), ...card }));

function fieldsOf(rows: readonly KeyValueRow[]) {
  // "定位：男主" tells the part, and "身份：守桥人" below it the position.
  const telling = rows.filter(({ value }) => !isPart(value));
  const title = firstValue(telling, ROLE_FIELD_ALIASES.title);
  const motivation = firstValue(rows, ROLE_FIELD_ALIASES.motivation);
  const arc = firstValue(rows, ROLE_FIELD_ALIASES.arc);
  return { ...(title && { title }), ...(motivation && { motivation }), ...(arc && { arc }) };
}

/** "身份：反派，当家人" tells the part of a person whose heading does not; short dramas call it 功能位. */
function partInRows(text: string): Pick<ArchiveRole, 'kind'> {
  const telling = [...ROLE_FIELD_ALIASES.title, '功能位'];
  const rows = parseKeyValues(text).filter(({ key }) => telling.includes(simplified(key)));
  const kind = rows.map(({ value }) => partIn(value)).find(Boolean);
  return kind ? { kind } : {};
}

const textOf = ({ body = '', children }: HeadingNode): string =>
  [body, ...children.map(textOf)].join('\n');

const nameRowOf = (text: string): string | undefined =>
  firstValue(parseKeyValues(text), ROLE_FIELD_ALIASES.name)
    ?.split(/[,，]/, 1)
    .map((name) => name.trimEnd())
    .find(isPersonName);

const isSection = ({ title }: HeadingNode) => isPersonSection(plainTitle(title));
const isGroupHeading = ({ title }: HeadingNode) => isGroup(plainTitle(title));

/** Under a heading that names only a part, the name may stand in a row: "## 主角", then "姓名：陈默". */
function cardsOf(node: HeadingNode): Card[] {
  const { source, body = '', children } = node;
  const told = [body, ...children.filter(isSection).map(textOf)].join('\n');
  return readPersonHeadings(node.title).flatMap(({ names, isLabelled: _, ...heading }) => {
    const name = names[0] ?? nameRowOf(told);
    if (!name) return [];
    const role = {
      name,
      source,
      ...partInRows(told),
      ...heading,
      ...fieldsOf(parseKeyValues(body)),
    };
    return { role, text: textOf(node) };
  });
}

/** 角色名称 is the 名称 of a person, and 角色 alone says as much. */
const NAME_HEADER = new RegExp(
  `^(?:谁|人物|角色|(?:人物|角色)?(?:${ROLE_FIELD_ALIASES.name.join('|')}|名))$`,
);

/** In a table of 证人, the names stand below 证人. */
const nameColumn = (headers: readonly string[], title: string): number =>
  headers.findIndex((header) => {
    const name = plainTitle(header);
    return name === plainTitle(title) || NAME_HEADER.test(simplified(name));
  });

/** How titles and names are read: as they stand, or without the ids that scripts give their people. */
type ReadTitle = (title: string) => string;

const retitled = (node: HeadingNode, read: ReadTitle): HeadingNode => ({
  ...node,
  title: read(node.title),
  children: node.children.map((child) => retitled(child, read)),
});

/** A table with a name in each row, where people have no headings of their own. */
function readTables(text: string, file: string, title: string, read: ReadTitle): Card[] {
  return parseMarkdownTables(text).flatMap(({ headers, rows }) => {
    const column = nameColumn(headers, title);
    const cards = rows.flatMap((cells) => {
      const told = headers.map((header, at) => `${plainTitle(header)}：${cells[at] ?? ''}`);
      const fields = fieldsOf(parseKeyValues(told.join('\n')));
      const cell = cells[column] ?? '';
      const written = readPersonHeadings(cell);
      const people = readPersonHeadings(read(cell));
      return people.flatMap(({ names: [name], kind: own }, at) => {
        if (!name) return [];
        const kind = cells.map(partIn).find(Boolean) ?? own;
        const source = { file, heading: written[at]?.names[0] ?? name };
        const role: ArchiveRole = { name, source, ...(kind && { kind }), ...fields };
        const whole = people.length === 1 ? plainTitle(read(cell)) : name;
        return { role, text: told.join('\n'), whole };
      });
    });
    const named = groupBy(cards, ({ role }) => role.name);
    return cards.map(({ whole, ...card }): Card => {
      const { name, title } = card.role;
      // "约翰（大副）" and "约翰（修士）" are two, each with a position of his own.
      const isShared = named
        .get(name)
        ?.some((other) => other.whole !== whole && other.role.title !== title);
      if (!isShared) return card;
      return { ...card, role: { ...card.role, name: whole, source: { file, heading: whole } } };
    });
  });
}

/** What only a person has: a position, an age, a character, or a section about such things. */
const isDescribed = ({ body = '', children }: HeadingNode): boolean =>
  children.some(isSection) ||
  parseKeyValues(body).some(({ key }) => simplified(key) !== '目标' && isPersonSection(key));

/** Nothing but a table of people stands below "柳树屯", where they live. "| 姓名 | 陈默 |" tells of one person. */
const isOverTable = ({ title, body = '' }: HeadingNode): boolean =>
  !/^\s*[^\s|]/m.test(body) &&
  parseMarkdownTables(body).some(({ headers }) => {
    const others = headers.filter((_, at) => at !== nameColumn(headers, title));
    return others.length < headers.length && (others.length > 1 || others.some(isPersonSection));
  });

const describesOthers = (node: HeadingNode): boolean =>
  !isDescribed(node) && node.children.some(isDescribed);

/** "核心主角" is no person when others stand below, and neither is "青云门" when these are described. */
const isOfOthers = (node: HeadingNode): boolean =>
  isGroupHeading(node) ||
  isOverTable(node) ||
  (partOfMany(node.title) !== undefined && !node.children.every(isSection)) ||
  describesOthers(node);

const namesSomebody = (node: HeadingNode): boolean =>
  !isSection(node) && readPersonHeadings(node.title).some(({ names }) => names.length > 0);

/** Nothing but names below it: between "主角团" and "龙套", "雾港" is where some of the people live. */
const isMereList = ({ body, children }: HeadingNode): boolean =>
  !body && children.length > 0 && children.every(namesSomebody);

function collectCards(node: HeadingNode, _: number, beside: readonly HeadingNode[]): Card[] {
  const title = plainTitle(node.title);
  const tellsOfPeople = isOfOpponents(title) && node.children.some(isDescribed);
  if ((holdsNobody(title) && !tellsOfPeople) || isSection(node)) return [];
  const isList = isOfOthers(node) || (isMereList(node) && beside.some(isOfOthers));
  const cards = isList ? [] : cardsOf(node);
  if (cards.length > 0) return cards;
  return playing(partOfMany(node.title), node.children.flatMap(collectCards));
}

/** One row for each name: what the first says of a person stands, the others fill what it leaves out. */
export function uniteRoles(roles: readonly ArchiveRole[]): ArchiveRole[] {
  const known = new Map<string, ArchiveRole>();
  for (const role of roles) known.set(role.name, { ...role, ...known.get(role.name) });
  return [...known.values()];
}

/** Leads come first, since the relation graph centres on one. */
const leadsFirst = (roles: readonly ArchiveRole[]): ArchiveRole[] =>
  roles.toSorted((a, b) => Number(b.kind === 'lead') - Number(a.kind === 'lead'));

const titleOfFile = (path: string) => stripFileExtension(baseName(path));

/**
 * The heading that all of a document stands under. Where an author wrote none, but began with the
 * first person or section at once, the name of the file stands for it.
 */
function topOf(nodes: readonly HeadingNode[], file: string): HeadingNode {
  const [first] = nodes;
  const isOnly = nodes.length === 1;
  if (first && isOnly && (first.level === 1 || !isSection(first))) return first;
  const { names, isLabelled } = readPersonHeading(first?.title ?? '');
  const isTitle = first?.level === 1 && names.length === 0 && !isLabelled;
  // "# 次要人物" may stand beside "# 主要人物", and each person beside "# 人物小传".
  const tellsOfPeople = (node: HeadingNode) =>
    isGroupHeading(node) || partOfMany(node.title) !== undefined || isDescribed(node);
  const others = nodes.slice(1).filter(tellsOfPeople);
  if (first && isTitle) return { ...first, children: [...first.children, ...others] };
  const title = titleOfFile(file);
  return { level: 0, title, children: nodes, source: { file, heading: title } };
}

const isLabelled = ({ title }: HeadingNode) => readPersonHeading(title).isLabelled;
const isMemberList = ({ title }: HeadingNode) =>
  /(?:成员|名单|名录)$/.test(simplified(plainTitle(title)));

/** "剧档案 · 卡恩" names a kind of document before the person. */
const nameIn = ({ names }: PersonHeading): string | undefined => names[1] ?? names[0];

/** Whose description a document is, when it is that of one person. */
function findOwner(
  top: HeadingNode,
  ofTitle: PersonHeading,
  ofFile: PersonHeading,
  known: readonly ArchiveRole[],
): string | undefined {
  const { children, body = '' } = top;
  // "霍家父女" is no person where both are known; below 陈默, "重生前" and "重生后" are the same one.
  const isKnown = ({ title }: HeadingNode) => known.some(({ name }) => name === plainTitle(title));
  if (describesOthers(top) && children.some(isKnown)) return undefined;
  if (children.some(isLabelled) || isOverTable(top)) return undefined;
  const shared = ofTitle.names.find((name) => ofFile.names.includes(name));
  if (shared) return children.some(isMemberList) ? undefined : shared;
  if (children.some(isGroupHeading)) return undefined;
  const name = nameIn(ofTitle);
  if (children.some(isSection)) return name ?? ofFile.names[0] ?? nameRowOf(textOf(top));
  const isOfPart = ofFile.isLabelled && ofFile.names.length === 0;
  const hasFields = Object.keys(fieldsOf(parseKeyValues(body))).length > 0;
  return hasFields || isOfPart ? name : undefined;
}

/** A document, its heading or a folder around it may say what part all the people in it play. */
const partOfDocument = (title: string, file: string): RoleKind | undefined =>
  [title, titleOfFile(file), ...file.split('/').slice(0, -1).reverse()]
    .map(partOfMany)
    .find(Boolean);

function readCards(
  text: string,
  file: string,
  known: readonly ArchiveRole[],
  read: ReadTitle = (title) => title,
): Card[] {
  const top = retitled(topOf(parseByHeading(text, file), file), read);
  const ofTitle = readPersonHeading(top.title);
  const ofFile = readPersonHeading(read(titleOfFile(file)));
  const cardOf = (name: string): Card => {
    const isAbout = ({ isLabelled, names }: PersonHeading) => isLabelled || names.includes(name);
    const kind = [ofTitle, ofFile].filter(isAbout).find((heading) => heading.kind)?.kind;
    const own = stripFrontMatter(text);
    const told = { ...partInRows(own), ...(kind && { kind }), ...fieldsOf(parseKeyValues(own)) };
    return { role: { name, source: { file, heading: name }, ...told }, text };
  };
  const part = partOfDocument(top.title, file);
  const owner = findOwner(top, ofTitle, ofFile, known);
  if (owner) return playing(part, [cardOf(owner)]);
  // "人物关系与人物卡" and "势力与人物" have both.
  const hasBoth = /[卡传表]$|[与和及](?:人物|角色)/.test(simplified(top.title));
  if (holdsNobody(plainTitle(top.title)) && !hasBoth) return [];
  const underHeadings = top.children.flatMap(collectCards);
  const cards = underHeadings.length > 0 ? underHeadings : readTables(text, file, top.title, read);
  const name = nameRowOf(text) ?? nameIn(ofTitle);
  return playing(part, cards.length > 0 || !name ? cards : [cardOf(name)]);
}

/** With all that the document says of somebody. */
function withFacts({ role: own, text, part }: Card): ArchiveRole {
  const role = { ...(part && { kind: part }), ...own };
  const told = stripFrontMatter(text);
  const rows = parseKeyValues(told).map(({ value }) => value);
  const sentences = told
    .split('\n')
    .filter((line) => !/^\s*[#|]/.test(line) && !parseKeyValues(line).length);
  const facts = factsIn([role.title ?? '', ...rows, ...sentences]);
  // A position alone may soon be that of somebody else.
  return facts && facts !== role.title ? { ...role, facts } : role;
}

/** The people of a novel's character document: an index of many, or the file of one. Some may be known already. */
export const parseCharacters = (
  text: string,
  file: string,
  known: readonly ArchiveRole[] = [],
): ArchiveRole[] => leadsFirst(uniteRoles(readCards(text, file, known).map(withFacts)));

const DRAMA_KIND_KEYS = ['归类', '类型', '角色类型', 'kind'];

/** How a card says what part its person plays. */
function partOf(card: string): Pick<ArchiveRole, 'kind' | 'status'> {
  const label = firstValue(parseKeyValues(card), DRAMA_KIND_KEYS) ?? '';
  const isIdea = simplified(label) === '构思';
  const kind = isIdea ? 'idea' : (partIn(label) ?? ROLE_KINDS.find((known) => known === label));
  if (kind) return { kind };
  return simplified(card).includes('构思') ? { status: 'idea' } : {};
}

/** The people of a short drama's document, whose cards say what part each plays. */
export const parseDramaCharacters = (text: string, file: string): ArchiveRole[] =>
  uniteRoles(
    readCards(text, file, [], withoutPersonIds).map((card) => ({
      ...withFacts(card),
      ...partOf(card.text),
    })),
  );
