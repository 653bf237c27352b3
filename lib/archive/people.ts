import { ROLE_KINDS } from '../../shared/characterGraph';
import { groupBy } from '../../shared/groupBy';
import { baseName, parentPath } from '../../shared/paths';
import type { ArchiveRole, RoleKind } from '../../shared/records/archive';
import { simplified } from '../../shared/simplified';
import { stripFrontMatter } from '../frontMatter';
import { withShownLinks } from '../links';
import { stripFileExtension } from '../manuscript';
import { type Entry, entryOf, type Line, type ReadTitle } from './entries';
import { type HeadingNode, parseByHeading } from './headings';
import { firstValue, type KeyValueRow, parseKeyValues } from './keyValues';
import {
  holdsNobody,
  isGroup,
  isNearOne,
  isOfOpponents,
  isPart,
  isPersonSection,
  type PersonHeading,
  partIn,
  partOfMany,
  plainTitle,
  readPersonHeading,
  readPersonHeadings,
  subjectOf,
  withoutPersonIds,
} from './personNames';
import { factsIn } from './told';

// What stands below a heading, a line or a title decides what it is: facts make it somebody, and people with names of
// their own make it a group. What stands below several people is a part of each description, and nobody's name.

/** What tells either the part that somebody plays, or the position. */
const POSITION = ['定位', '角色定位', '人物定位'];
const ROLE_FIELD_ALIASES = {
  name: ['名字', '姓名', '名称', 'name'],
  title: ['身份', '身分', ...POSITION, '头衔', '职业', '职务', '职位', 'title'],
  motivation: ['动机', '目标', '诉求', '欲望', '要什么', 'motivation'],
  arc: ['弧光', '弧线', '成长', 'arc'],
};
const OTHER_NAMES = [
  '真名',
  '本名',
  '原名',
  '代号',
  '化名',
  '别名',
  '艺名',
  '法号',
  '外号',
  '绰号',
];

/** A person, and all that one place says of this one. */
interface Card {
  readonly role: ArchiveRole;
  readonly text: string;
  /** What everybody plays in its document, or below its heading. */
  readonly part?: RoleKind;
  /** What stands in brackets may be another name. */
  readonly notes?: readonly string[];
  /** Whether more than the place tells that this is somebody. */
  readonly isSure?: boolean;
  /** What a document of one's own says counts before a heading among others, and this before a list. */
  readonly place: 'document' | 'heading' | 'list';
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
  const aliases = rows
    .filter(({ key }) => [...ROLE_FIELD_ALIASES.name, ...OTHER_NAMES].includes(simplified(key)))
    .flatMap(({ value }) => namesIn(value));
  return {
    ...(title && { title: withShownLinks(title) }),
    ...(motivation && { motivation: withShownLinks(motivation) }),
    ...(arc && { arc: withShownLinks(arc) }),
    ...(aliases.length > 0 && { aliases }),
  };
}

/** "身份：反派，当家人" tells the part of a person whose heading does not; short dramas call it 功能位. */
function partInRows(rows: readonly KeyValueRow[]): Pick<ArchiveRole, 'kind'> {
  const telling = [...ROLE_FIELD_ALIASES.title, '功能位'];
  const told = rows.filter(({ key }) => telling.includes(simplified(key)));
  const kind = told.map(({ value }) => partIn(value)).find(Boolean);
  return kind ? { kind } : {};
}

const namesIn = (title: string): readonly string[] =>
  readPersonHeadings(title).flatMap(({ names }) => names.slice(0, 1));

const textOf = ({ body, children }: Entry): string => [body, ...children.map(textOf)].join('\n');

/** Prisoners and players may have nothing but a number. */
const nameRowOf = (rows: readonly KeyValueRow[]): string | undefined =>
  [ROLE_FIELD_ALIASES.name, OTHER_NAMES]
    .flatMap((names) => rows.filter(({ key }) => names.includes(simplified(key))))
    .map(({ value }) => namesIn(value)[0] ?? /^[0-9]+(?=$|[（(])/.exec(value)?.[0])
    .find(Boolean);

/** What tells people from the parts of their descriptions, wherever they stand. */
interface Work {
  /** What several people are told by. */
  readonly parts: ReadonlySet<string>;
  /** Whether there are other lists, with which one would share something if it told of one person. */
  readonly hasLists: boolean;
}
const NO_WORK: Work = { parts: new Set(), hasLists: false };

const isSection = ({ title }: Entry, { parts }: Work): boolean =>
  isPersonSection(plainTitle(title)) || parts.has(title);

/** What only a person has: a position, an age, a character, or a section about such things. */
const isDescribed = ({ lines, children }: Entry, work: Work): boolean =>
  children.some((child) => isSection(child, work)) ||
  lines.some((line) => simplified(line.title) !== '目标' && isSection(line, work));

/** All that is said of one person in a place, but for whoever else stands below. */
const factRowsOf = ({ body, children }: Entry, work: Work): readonly KeyValueRow[] => {
  const own = children.filter((one) => isSection(one, work) || namesIn(one.title).length === 0);
  return parseKeyValues([body, ...own.map(textOf)].join('\n'));
};

/** Under a heading that names only a part, the name may stand in a row: "## 主角", then "姓名：陈默". */
function cardsOf(entry: Entry, work: Work, title = entry.title): Card[] {
  const rows = factRowsOf(entry, work);
  return readPersonHeadings(title).flatMap(({ names, notes, isLabelled: _, ...heading }) => {
    const name = names[0] ?? nameRowOf(rows);
    if (!name) return [];
    const { source } = entry;
    const role = { name, source, ...partInRows(rows), ...heading, ...fieldsOf(rows) };
    const isNoted = heading.kind || (notes.length > 0 && !isNearOne(heading.title ?? ''));
    const isSure = Boolean(isNoted) || isDescribed(entry, work);
    return { role, text: textOf(entry), notes, isSure, place: 'heading' };
  });
}

/** Whoever is named in a line of a list or a row of a table, and below it: a family may be listed as a tree. */
function lineCards(line: Line, work: Work): readonly Card[] {
  // "主角：陈默" and "妹妹：林小雨" have the name behind the colon.
  const isLabel = isPart(line.title) || isNearOne(line.title);
  const written = namesIn(line.source.heading);
  const parts = [line.body, ...parseKeyValues(line.body).map(({ value }) => value)].map(partIn);
  const people = cardsOf(line, work, isLabel ? line.whole : line.title).map((card, at): Card => {
    const kind = parts.find(Boolean) ?? card.role.kind;
    const source = { file: line.source.file, heading: written[at] ?? card.role.name };
    return { ...card, role: { ...card.role, source, ...(kind && { kind }) }, place: 'list' };
  });
  // "远房表舅 周小兵" has two names, or one and something else.
  const isName = ({ role }: Card) => !/\p{Script=Han}\s+\p{Script=Han}/u.test(role.name);
  return [...people.filter(isName), ...readLines(line, work)];
}

/** People in the lines of a list, where none of these is a part of somebody's description. */
function readLines({ lines }: Entry, work: Work): readonly Card[] {
  if (lines.some((line) => isSection(line, work))) return [];
  const cards = lines.map((line) => (line.isListed ? lineCards(line, work) : []));
  // Names alone may as well be words: "怕黑".
  const isTold = lines.some(({ title, whole }, at) =>
    cards[at]?.some(({ role }) => role.title || title !== whole),
  );
  return isTold ? cards.flat() : [];
}

/** "约翰（大副）" and "约翰（修士）" are two, each with a position of his own. */
function readRows({ rows = [] }: Entry, work: Work): readonly Card[] {
  const cards = rows.flatMap((row) =>
    lineCards(row, work).map((card) => ({ ...card, isSure: true, whole: plainTitle(row.title) })),
  );
  const named = groupBy(cards, ({ role }) => role.name);
  return cards.map(({ whole, ...card }) => {
    const { name, title, source } = card.role;
    const isShared = named
      .get(name)
      ?.some((other) => other.whole !== whole && other.role.title !== title);
    if (!isShared || !source) return card;
    return { ...card, role: { ...card.role, name: whole, source: { ...source, heading: whole } } };
  });
}

/** What a heading is, by what stands below it. */
interface Reading {
  /** Itself, where it is somebody. */
  readonly own: readonly Card[];
  readonly below: readonly Card[];
  readonly isGroup: boolean;
  /** Nothing but names stand below it: the others beside it tell what it is. */
  readonly isList: boolean;
}

const isSure = (card: Card) => card.isSure;

const isMemberList = ({ title }: Entry) =>
  /(?:成员|名单|名录)$/.test(simplified(plainTitle(title)));

function readBelow(entry: Entry, work: Work): Omit<Reading, 'own'> {
  const { children, body } = entry;
  const title = plainTitle(entry.title).replace(/[（(].*$/, '');
  const part = partOfMany(entry.title);
  const isNamed = namesIn(title).length > 0;
  const isCalledSo =
    isGroup(title) ||
    (isGroup(subjectOf(title)) && !isNamed) ||
    (part !== undefined && !isDescribed(entry, work));
  const rows = readRows(entry, work);
  const lines = readLines(entry, work);
  const found = children.map((child) => readEntry(child, work));
  const isOfPeople = (list: readonly Card[]) =>
    work.hasLists && list.filter(({ place }) => place === 'list').length > 1;
  const listed = found.flatMap(({ isList, below }) => (isList ? below : []));
  // Where one heading tells of a group, the others with nothing but names below do so as well.
  const areGroups = entry.rows || found.some(({ isGroup }) => isGroup) || isOfPeople(listed);
  const filled = found.filter(({ isList, below }) => !isList || below.length > 0);
  const areAllGroups =
    filled.some(({ isGroup, own }) => isGroup && own.length > 0) &&
    filled.every(({ isGroup, isList }) => isGroup || isList);
  const headed = found.flatMap(({ own, below, isGroup, isList }) => {
    const isLikeOthers = below.length > 0 ? areGroups : areAllGroups && !own.some(isSure);
    return isGroup || own.length === 0 || (isList && isLikeOthers) ? below : own;
  });
  // "宗旨：除魔" says something of a sect whose people stand below, and "2003年：出生" of nobody.
  const areSure = [...rows, ...headed].some(isSure);
  const areNames = isCalledSo || (isNamed && !areSure);
  const people = [...rows, ...lines.filter((line) => areNames || isSure(line)), ...headed];
  // 苏家 is where 苏晚 belongs.
  const family = /^(.{1,2})家人?$/.exec(title)?.[1];
  const isOfMany =
    areGroups ||
    people.some((one) => isSure(one) || (family && one.role.name.startsWith(family))) ||
    isOfPeople(lines);
  const isPerson = isDescribed(entry, work) && !children.some(isMemberList);
  return {
    below: playing(part, people),
    isGroup: isCalledSo || (!isPerson && Boolean(isOfMany)),
    isList: !isPerson && (lines.length > 0 || (!body && found.every(({ own }) => own.length > 0))),
  };
}

function readEntry(entry: Entry, work: Work): Reading {
  const title = plainTitle(entry.title);
  const tellsOfPeople =
    isOfOpponents(title) && entry.children.some((child) => isDescribed(child, work));
  if (isSection(entry, work) || (holdsNobody(title) && !tellsOfPeople)) {
    return { own: [], below: [], isGroup: false, isList: false };
  }
  return { own: cardsOf(entry, work), ...readBelow(entry, work) };
}

/** One row for each name: what the first says of a person stands, the others fill what it leaves out. */
export function uniteRoles(roles: readonly ArchiveRole[]): ArchiveRole[] {
  const known = new Map<string, ArchiveRole>();
  for (const role of roles) known.set(role.name, { ...role, ...known.get(role.name) });
  return [...known.values()];
}

/** Leads come first, since the relation graph centres on one. */
const leadsFirst = (cards: readonly Card[]): readonly Card[] => {
  const isLead = ({ role, part }: Card) => Number((role.kind ?? part) === 'lead');
  return cards.toSorted((a, b) => isLead(b) - isLead(a));
};

const titleOfFile = (path: string) => stripFileExtension(baseName(path));

/** What other programs keep above a document is of its person, as far as the author has named it. */
const propertiesOf = (text: string, own: string): string =>
  text
    .slice(0, text.length - own.length)
    .match(/^\p{Script=Han}.*$/gmu)
    ?.join('\n') ?? '';

export interface PeopleDocument {
  readonly path: string;
  readonly text: string;
}

/**
 * The heading that all of a document stands under. Where an author wrote none, but began with the
 * first person or section at once, the name of the file stands for it.
 */
function topOf({ text, path: file }: PeopleDocument, read: ReadTitle): Entry {
  const own = stripFrontMatter(text);
  const nodes = parseByHeading(own, file);
  const [first] = nodes;
  const title = titleOfFile(file);
  const { names, isLabelled } = readPersonHeading(first?.title ?? '');
  const isOnly = nodes.length === 1 && (first?.level === 1 || namesIn(title).length === 0);
  const isTitle = first?.level === 1 && names.length === 0 && !isLabelled;
  const top = isOnly || isTitle ? first : undefined;
  // "# 次要人物" may stand beside "# 主要人物", and each person beside "# 人物小传".
  const tellsOfPeople = (node: HeadingNode) =>
    isGroup(plainTitle(node.title)) ||
    partOfMany(node.title) !== undefined ||
    isDescribed(entryOf(node, read), NO_WORK);
  const children = top ? [...top.children, ...nodes.slice(1).filter(tellsOfPeople)] : nodes;
  const intro = top ? top.body : own.split(/^#{1,6}\s/m, 1)[0];
  const body = [intro, propertiesOf(text, own)].join('\n');
  const place = top ?? { title, source: { file, heading: title } };
  return entryOf({ ...place, body, children }, read);
}

/** "剧档案 · 卡恩" names a kind of document before the person. */
const nameIn = ({ names }: PersonHeading): string | undefined => names[1] ?? names[0];

/** A document, its heading or a folder around it may say what part all the people in it play. */
const partOfDocument = (title: string, file: string): RoleKind | undefined =>
  [title, titleOfFile(file), ...file.split('/').slice(0, -1).reverse()]
    .map(partOfMany)
    .find(Boolean);

/** The people of a document: the one whom it describes, or those below its headings, in its lists and tables. */
function readDocument(top: Entry, work: Work, read: ReadTitle, isOfFolder: boolean): Card[] {
  const { file } = top.source;
  // "人物关系与人物卡" and "势力与人物" have both.
  const hasBoth = /(?:人物|角色)[卡传表]?$/.test(simplified(top.title));
  if (holdsNobody(plainTitle(top.title)) && !hasBoth) return [];
  const ofTitle = readPersonHeading(top.title);
  const ofFile = readPersonHeading(read(titleOfFile(file)));
  const { below, isGroup } = readBelow(top, work);
  const rows = factRowsOf(top, work);
  const isPerson = isDescribed(top, work);
  const name =
    ofTitle.names.find((name) => ofFile.names.includes(name)) ??
    nameIn(ofTitle) ??
    (isPerson ? ofFile.names[0] : undefined) ??
    (isPerson || below.length === 0 ? nameRowOf(rows) : undefined);
  const part = partOfDocument(top.title, file);
  // "人物卡" is the title of many, and of one.
  if (!name || (isGroup && !(isPerson && below.length === 0))) return playing(part, below);
  if (isOfFolder && !isPerson) return below.filter(({ isSure }) => isSure);
  const isAbout = ({ isLabelled, names }: PersonHeading) => isLabelled || names.includes(name);
  const telling = [ofTitle, ofFile].filter(isAbout);
  const kind = telling.find((one) => one.kind)?.kind;
  const notes = telling.flatMap((one) => one.notes);
  const told = { ...partInRows(rows), ...(kind && { kind }), ...fieldsOf(rows) };
  const role = { name, source: { file, heading: name }, ...told };
  return playing(part, [{ role, text: textOf(top), notes, place: 'document' }]);
}

/** What stands below several people is a part of each description: 魔法 below 艾莉丝, and again below 凯恩. */
function learnFrom(tops: readonly Entry[]): Work {
  const below = (entry: Entry): readonly (readonly [part: string, of: string])[] =>
    [...entry.lines, ...entry.children].flatMap((one) => [
      [one.title, entry.title] as const,
      ...below(one),
    ]);
  const places = groupBy(tops.flatMap(below), ([part]) => part);
  const names = new Set(tops.flatMap(({ title, source }) => [title, titleOfFile(source.file)]));
  const repeated = [...places].filter(([part, all]) => {
    const owners = new Set(all.map(([, of]) => of));
    return (
      owners.size > 1 &&
      !(names.has(part) || /[（(]/.test(part) || isGroup(plainTitle(part))) &&
      [...owners].filter((one) => namesIn(one).length > 0).length > 1
    );
  });
  const withLists = (entry: Entry): number =>
    Number(entry.lines.length > 0) + entry.children.reduce((sum, one) => sum + withLists(one), 0);
  return {
    parts: new Set(repeated.map(([part]) => part)),
    hasLists: tops.reduce((sum, top) => sum + withLists(top), 0) > 1,
  };
}

/** With all that the document says of somebody. */
function withFacts({ role: own, text, part }: Card): ArchiveRole {
  const role = { ...(part && { kind: part }), ...own };
  const rows = parseKeyValues(text).map(({ value }) => value);
  const sentences = text
    .split('\n')
    .filter((line) => !/^\s*[#|]/.test(line) && !parseKeyValues(line).length);
  const facts = factsIn([role.title ?? '', ...rows, ...sentences]);
  // A position alone may soon be that of somebody else.
  return facts && facts !== role.title ? { ...role, facts } : role;
}

const DRAMA_KIND_KEYS = ['归类', '类型', '角色类型', 'kind'];

/** How a card says what part its person plays. */
function partOf(card: string): Pick<ArchiveRole, 'kind' | 'status'> {
  const label = firstValue(parseKeyValues(card), DRAMA_KIND_KEYS) ?? '';
  const isIdea = simplified(label) === '构思';
  const kind = isIdea ? 'idea' : (partIn(label) ?? ROLE_KINDS.find((known) => known === label));
  if (kind) return { kind };
  return simplified(card).includes('构思') ? { status: 'idea' } : {};
}

/** What one's own document says comes before a heading among others, and this before a list. */
const PLACES: readonly Card['place'][] = ['list', 'heading', 'document'];
const bySurest = (cards: readonly Card[]): readonly Card[] =>
  cards.toSorted((a, b) => PLACES.indexOf(b.place) - PLACES.indexOf(a.place));

/**
 * The names by which documents call somebody who has another one elsewhere. What stands in brackets is such a name if
 * any document calls somebody so, and no position. A list of all is where an author looks a name up.
 */
function otherNames(cards: readonly Card[]): ReadonlyMap<string, string> {
  const present = new Set(cards.map(({ role }) => role.name));
  const told = bySurest(cards)
    .toReversed()
    .flatMap(({ role: { name, aliases = [] }, notes = [] }) =>
      [...aliases, ...notes].map((other) => ({ name, other })),
    )
    .filter(({ name, other }) => other !== name && present.has(other));
  const names = new Map<string, string>();
  for (const [other, all] of groupBy(told, ({ other }) => other)) {
    const [name = '', ...others] = new Set(all.map((one) => one.name));
    // Two may both be a 掌柜.
    if (others.length === 0 && !names.has(name)) names.set(other, name);
  }
  return names;
}

/** The people of all documents that tell of them. The cards of a short drama say what part each plays. */
export function parsePeople(documents: readonly PeopleDocument[], isDrama = false): ArchiveRole[] {
  const read: ReadTitle = isDrama ? withoutPersonIds : (title) => title;
  const tops = documents.map((document) => topOf(document, read));
  const work = learnFrom(tops);
  const folders = groupBy(documents, ({ path }) => parentPath(path));
  // 康家/康家.md tells of the family when its people lie beside it.
  const isOfFolder = ({ path }: PeopleDocument) =>
    titleOfFile(path) === baseName(parentPath(path)) &&
    folders
      .get(parentPath(path))
      ?.some((other) => other.path !== path && namesIn(titleOfFile(other.path)).length > 0);
  const cards = documents.flatMap((document, at) => {
    const people = readDocument(tops[at] as Entry, work, read, isOfFolder(document) ?? false);
    return isDrama ? people : leadsFirst(people);
  });
  const names = otherNames(cards);
  const nameOf = ({ role }: Card) => names.get(role.name) ?? role.name;
  const told = groupBy(bySurest(cards), nameOf);
  return [...new Set(cards.map(nameOf))].flatMap((name) => {
    const own = told.get(name) ?? [];
    const aliases = new Set(own.flatMap(({ role }) => [role.name, ...(role.aliases ?? [])]));
    aliases.delete(name);
    const roles = own
      .map((card) => ({ ...withFacts(card), ...(isDrama && partOf(card.text)) }))
      .map(({ title, aliases: _, ...role }) => ({
        ...role,
        name,
        ...(title && !aliases.has(title) && { title }),
      }));
    return uniteRoles(roles).map((role) => ({
      ...role,
      ...(aliases.size > 0 && { aliases: [...aliases] }),
    }));
  });
}

/** The people of one document: an index of many, or the file of one. */
export const parseCharacters = (text: string, path: string): ArchiveRole[] =>
  parsePeople([{ text, path }]);

export const parseDramaCharacters = (text: string, path: string): ArchiveRole[] =>
  parsePeople([{ text, path }], true);
