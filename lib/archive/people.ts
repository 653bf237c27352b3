import { ROLE_KINDS } from '../../shared/characterGraph';
import { groupBy } from '../../shared/groupBy';
import { baseName, parentPath } from '../../shared/paths';
import type { ArchiveRole, RoleKind, Told } from '../../shared/records/archive';
import { inBothWritings, simplified } from '../../shared/simplified';
import { stripFrontMatter } from '../frontMatter';
import { withShownLinks } from '../links';
import { stripFileExtension } from '../manuscript';
import { type Entry, entryOf } from './entries';
import { type HeadingNode, parseByHeading } from './headings';
import { firstValue, type KeyValueRow, parseKeyValues } from './keyValues';
import {
  holdsNobody,
  isGroup,
  isNearOne,
  isPart,
  isPersonName,
  isPersonSection,
  isPosition,
  isUsualName,
  namesIn,
  partIn,
  partOfMany,
  plainTitle,
  readPersonHeading,
  readPersonHeadings,
} from './personNames';
import { contradict, factsIn, placeKey } from './told';

// What stands below a heading, a line or a title decides what it is: facts make it somebody, and people with names of
// their own make it a group. What stands below several people is a part of each description, and nobody's name.

/** What tells either the part that somebody plays, or the position. */
const POSITION = ['定位', '角色定位', '人物定位'];
const ROLE_FIELD_ALIASES = {
  name: ['名字', '姓名', '名称', 'name'],
  title: ['身份', '身分', ...POSITION, '头衔', '职业', '职务', '职位', '岗位', 'title'],
  motivation: ['动机', '目标', '诉求', '欲望', '想要', '要什么', '想要什么', 'motivation'],
  arc: ['弧光', '弧线', '成长', 'arc'],
};
const OTHER_NAMES = '真名 本名 原名 代号 化名 别名 艺名 法号 外号 绰号 称呼'.split(' ');

const titleOfFile = (path: string) => stripFileExtension(baseName(path));

/** A person, and all that one place says of this one. */
interface Card {
  readonly role: ArchiveRole;
  readonly text: string;
  /** What everybody plays in its document, or below its heading. */
  readonly part?: RoleKind;
  /** The nearest heading above that names neither somebody nor people in general: a family, or a village. */
  readonly group?: string;
  /** What stands in brackets may be another name. */
  readonly notes: readonly string[];
  /** Whether more than the place tells that this is somebody. */
  readonly isSure: boolean;
  /** What one's own document (0) says counts before a heading among others (1), and this before a list (2). */
  readonly place: 0 | 1 | 2;
}

/** What stands nearest above a person counts. */
function playing(part: RoleKind | undefined, title: string, cards: readonly Card[]): Card[] {
  const above = { ...(part && { part }), ...(isPersonName(title) && { group: title }) };
  return cards.map((card) => ({ ...above, ...card }));
}

/** The real one first. Prisoners and players may have nothing but a number. */
const namesInRows = (rows: readonly KeyValueRow[]): readonly string[] =>
  [ROLE_FIELD_ALIASES.name, OTHER_NAMES]
    .flatMap((names) => rows.filter(({ key }) => names.includes(simplified(key))))
    .flatMap(({ value }) => namesIn(value)[0] ?? /^[0-9]+(?=$|[（(])/.exec(value)?.[0] ?? []);

function fieldsOf(rows: readonly KeyValueRow[]): Partial<ArchiveRole> {
  // "定位：男主" tells the part, and "身份：守桥人" below it the position.
  const telling = rows.filter(({ value }) => !isPart(value));
  const fields = (['title', 'motivation', 'arc'] as const).map((field) => [
    field,
    withShownLinks(firstValue(telling, ROLE_FIELD_ALIASES[field]) ?? ''),
  ]);
  return Object.fromEntries(fields.filter(([, value]) => value));
}

const isLine = ({ form }: Entry) => form === 'line' || form === 'fact';
const headingsBelow = ({ below }: Entry) => below.filter(({ form }) => form === 'heading');
const textOf = (entry: Entry): string =>
  [entry.body, ...headingsBelow(entry).map(textOf)].join('\n');

const isSection = ({ title, isPart = false }: Entry): boolean =>
  isPart || isPersonSection(plainTitle(title));

/** Swords and sects have these as well. */
const OF_ANYTHING = /^(?:目标|名称|别名|原名|代号|称号|特[点征]|作用|[出登]场|相关.*)$/;

/** What only a person has: a position, an age, a character, or a section about such things. */
const isDescribed = ({ below }: Entry): boolean =>
  below.some((one) => !OF_ANYTHING.test(simplified(one.title)) && isSection(one));

/** All that is said of one person in a place, but for whoever else stands below. */
function factsOf(entry: Entry): readonly KeyValueRow[] {
  const own = headingsBelow(entry).filter((one) => isSection(one) || !namesIn(one.title)[0]);
  // A line alone below "## 身份" says as much as "身份：守桥人".
  const stated = own.flatMap(({ title, body }) => {
    const [line = '', ...more] = body.trim().split('\n');
    return line && more.length === 0 ? `${plainTitle(title)}：${line}` : [];
  });
  return parseKeyValues([entry.body, ...stated, ...own.map(textOf)].join('\n'));
}

/** What tells the part of a person whose heading does not; short dramas call it 功能位. */
const PART_ROWS = [...ROLE_FIELD_ALIASES.title, '功能位'];

const RELATION = inBothWritings(/^(?:关系|称呼|态度)$/);
const BESIDE_RELATION = inBothWritings(/^(?:人物|角色|姓名|名字|关系|称呼|态度|备注|说明)$/);

/** In the table of somebody's relations, the others are told only by what they are to this one. */
const areRelations = (rows: readonly KeyValueRow[]): boolean =>
  rows.some(({ key }) => RELATION.test(key)) && rows.every(({ key }) => BESIDE_RELATION.test(key));

const isOccupation = (text = '') => isPosition(text) && !isNearOne(text);

/** Under a heading that names only a part, the name may stand in a row: "## 主角", then "姓名：陈默". */
function cardsOf(entry: Entry): Card[] {
  const { form, title, source, body } = entry;
  const isHeading = form === 'heading';
  const rows = factsOf(entry);
  const inRows = namesInRows(rows);
  const [firstLine = ''] = isHeading ? [] : body.split('\n', 1);
  const [told = ''] = form === 'line' ? firstLine.split(/[，,。；;]/) : [];
  // "- 主角：陈默" and "- 妹妹：林小雨" have the name behind the colon, "- 汉斯：猎人，爱喝酒" the position.
  const isLabel =
    !isHeading && (isPart(title) || (isPosition(title) && namesIn(told).some(isUsualName)));
  const telling = rows.filter(({ key }) => !isHeading || PART_ROWS.includes(simplified(key)));
  const kindInRows = [firstLine, ...telling.map(({ value }) => value)].map(partIn).find(Boolean);
  const people = readPersonHeadings(isLabel ? `${title}：${firstLine}` : title);
  return people.flatMap(({ names, notes, isLabelled, ...heading }) => {
    const name = names[0] ?? inRows[0];
    if (!name) return [];
    const kind = heading.kind ?? kindInRows;
    const position = heading.title ?? (isOccupation(told) ? told : undefined);
    const isName = (note: string) => isUsualName(note) || (!heading.title && !isPosition(note));
    const role = {
      name,
      source: isHeading ? source : { ...source, heading: name },
      ...(position && { title: position }),
      ...(form === 'line' && position && notes.includes(position) && { isNoted: true }),
      ...(kind && { kind }),
      ...fieldsOf(rows),
      // The row of "张三、李四" names both.
      aliases: [...(people.length > 1 ? [] : inRows), ...notes.filter(isName)],
    };
    const isSure =
      (heading.kind && (isLabelled || /[（(]/.test(title))) ||
      notes.some((note) => !isHeading || isUsualName(note)) ||
      isOccupation(heading.title) ||
      (form === 'row' && !areRelations(rows)) ||
      (form === 'line' && entry.wasSomebody) ||
      isDescribed(entry);
    return { role, text: textOf(entry), notes, isSure, place: isHeading ? 1 : 2 };
  });
}

/** Where two bear one name, each with a position of his own, they are known by what else is told of them. */
function withWholeNames(cards: readonly Card[], noteOf: (card: Card) => string | undefined) {
  const named = groupBy(cards, ({ role }) => role.name);
  return cards.map((card) => {
    const { role, notes } = card;
    const note = noteOf(card);
    const isOther = (one: Card) =>
      ![note, undefined].includes(noteOf(one)) &&
      contradict({ trait: role.title }, { trait: one.role.title });
    if (!note || !role.source || !named.get(role.name)?.some(isOther)) return card;
    const name = `${role.name}（${note}）`;
    const heading = notes.includes(note) ? name : role.source.heading;
    return { ...card, role: { ...role, name, source: { ...role.source, heading } } };
  });
}

/** "约翰（大副）" and "约翰（修士）" of one table are two. */
const firstNote = ({ notes: [note = ''] }: Card) => note;
/** Each village has a 村长 of its own, and each family a 王氏. */
const groupOfOffice = ({ role: { name }, place, group }: Card) =>
  place === 2 && (isPosition(name) || /^.氏$/.test(name)) ? group : undefined;

/** What an entry is, by what stands below it. */
interface Reading {
  /** Itself, where it may be somebody. */
  readonly own: readonly Card[];
  readonly below: readonly Card[];
  readonly isGroup: boolean;
}
const NOBODY: Reading = { own: [], below: [], isGroup: false };

/** Nobody takes the name of such a person for the title of a section. */
const isKnown = ({ isSure, role }: Card) => isSure || isUsualName(role.name);

const MEMBER_LIST = inBothWritings(/(?:成员|名[单录])$/);
const isMemberList = ({ title }: Entry) => MEMBER_LIST.test(plainTitle(title));

/** The people in the lines of a list. Where one line is a part of a description, they all are. */
function readLines(lines: readonly Entry[], isOfPeople: boolean): readonly Card[] {
  if (lines.some(isSection)) return [];
  // Names alone may as well be words: "怕黑".
  const people = lines.flatMap((one) => readEntry(one).own);
  if (!people.some(({ role, text }) => text.trim() || role.title)) return [];
  const known = people.filter((one) => isKnown(one) && !isNearOne(one.text.trim()));
  return isOfPeople || known.length * 2 >= people.length ? people : known;
}

/** The people below headings and in tables. Whatever may be somebody or a group is what all others beside it are. */
function readHeadings(entries: readonly Entry[]): readonly Card[] {
  const found = entries.map(readEntry);
  const isGroupOr = (mayBe: boolean) => (one: Reading) =>
    one.isGroup || (mayBe && !one.own.some(isKnown));
  const areGroups =
    found.some(({ isGroup, own }) => isGroup && own.length > 0) && found.every(isGroupOr(true));
  return found.flatMap((one) => {
    if (isGroupOr(areGroups)(one)) return one.below;
    // "其他道具" names nobody, and may hold nobody either.
    return one.own.length > 0
      ? one.own
      : one.below.filter((card) => isKnown(card) || card.role.title);
  });
}

/** Who stands below an entry, and whether that makes it a group: by its name, or because it is nobody and they are. */
function readBelow(entry: Entry, name: string): Omit<Reading, 'own'> {
  const title = plainTitle(entry.title).replace(/[（(].*$/, '');
  const part = partOfMany(entry.title);
  const isPerson = isDescribed(entry);
  const isCalledSo = isGroup(title) || (part !== undefined && !isPerson);
  const lines = readLines(entry.below.filter(isLine), isCalledSo || !name);
  const described = readHeadings(entry.below.filter((one) => !isLine(one)));
  const people = [...lines, ...described];
  if (entry.form === 'table') {
    // An empty one lacks only its people.
    const isGroup = people.length === 0 || people.some((card) => card.isSure);
    return { below: withWholeNames(people, firstNote), isGroup };
  }
  // What 陈默 has lived through may end as positions do: "- 十年前，离家".
  const others = [...lines.filter(({ role }) => isUsualName(role.name)), ...described];
  const isOfMany = isUsualName(name) ? others.some((card) => card.isSure) : people.some(isKnown);
  return {
    below: playing(part, title, people),
    isGroup: isCalledSo || (isOfMany && (!isPerson || entry.below.some(isMemberList))),
  };
}

function readEntry(entry: Entry): Reading {
  if (entry.form === 'fact' || isSection(entry)) return NOBODY;
  if (holdsNobody(plainTitle(entry.title)) && !entry.below.some(isDescribed)) return NOBODY;
  const isAlone = entry.below.length === 0 && /row|line/.test(entry.form);
  const own = cardsOf(entry);
  const reading = isAlone ? NOBODY : readBelow(entry, own[0]?.role.name ?? '');
  if (entry.form !== 'line') return { ...reading, own };
  // A family may be listed as a tree, and so may people below the places where they live.
  const isPlace = entry.below.some(({ below }) => below.length > 0) && !own.some(isKnown);
  return { ...reading, own: isPlace ? reading.below : [...own, ...reading.below] };
}

/** Leads come first, since the relation graph centres on one. */
const leadsFirst = (cards: readonly Card[]): readonly Card[] => {
  const isLead = ({ role, part }: Card) => Number((role.kind ?? part) === 'lead');
  return cards.toSorted((a, b) => isLead(b) - isLead(a));
};

export interface PeopleDocument {
  readonly path: string;
  readonly text: string;
  /** What a section is called, which tells of less than the name of its file. */
  readonly title?: string;
}

const LIST_TITLE = /^\*\*([^*\n]+)\*\*[：:]?[ \t]*$(?=\s{1,9}[-*+] )/gm;
/** "**林晚**，医生" begins a paragraph as it would begin a line of a list. */
const BOLD_NAME = /^(?=\*\*[^*\n]+\*\*\s*[｜|，,（(—])/gm;
const CARD = /^[ \t>*-]*姓名\**[：:][ \t*]*(\S.*)$/gm;

/** "**人物关系**" above a list says what it is, as a heading does, and so does each 姓名 where cards follow each other. */
function withHeadings(text: string): string {
  const marked = text.replace(LIST_TITLE, '###### $1').replace(BOLD_NAME, '- ');
  const count = (pattern: RegExp) => marked.match(pattern)?.length ?? 0;
  return count(CARD) > Math.max(1, count(/^##/gm)) ? marked.replace(CARD, '###### $1\n$&') : marked;
}

/**
 * The heading that all of a document stands under. Where an author wrote none, but began with the
 * first person or section at once, the name of the file stands for it.
 */
function topOf({ text, path: file, title = titleOfFile(file) }: PeopleDocument): Entry {
  const own = withHeadings(stripFrontMatter(text));
  const nodes = parseByHeading(own, file);
  const [first] = nodes;
  const { names, isLabelled } = readPersonHeading(first?.title ?? '');
  const isOnly = nodes.length === 1 && (first?.level === 1 || namesIn(title).length === 0);
  const isTitle = first?.level === 1 && names.length === 0 && !isLabelled;
  const top = isOnly || isTitle ? first : undefined;
  // "# 次要人物" may stand beside "# 主要人物", and each person beside "# 人物小传".
  const tellsOfPeople = (node: HeadingNode) =>
    isGroup(plainTitle(node.title)) ||
    partOfMany(node.title) !== undefined ||
    isDescribed(entryOf(node));
  const children = top ? [...top.children, ...nodes.slice(1).filter(tellsOfPeople)] : nodes;
  // Other programs keep facts above a document, of which those in Chinese are the author's.
  const facts =
    text.slice(0, -stripFrontMatter(text).length || undefined).match(/^\p{Script=Han}.*$/gmu) ?? [];
  const body = [top ? top.body : own.split(/^#{1,6}\s/m, 1)[0], ...facts].join('\n');
  return entryOf({ title, source: { file, heading: title }, ...top, body, children });
}

/** A document, its heading or a folder around it may say what part all the people in it play. */
const partOfDocument = (title: string, file: string): RoleKind | undefined =>
  [title, titleOfFile(file), ...file.split('/').slice(0, -1).reverse()]
    .map(partOfMany)
    .find(Boolean);

const FIRST_WORDS = /^[^\p{L}\p{N}]*([\p{L}\p{N}]+)[^\p{L}\p{N}：:]+([\p{L}\p{N}]+)(?![：:])/u;
/** Whether several lines begin with somebody's name: "1号 丁小满 爱哭", but not "林晚：前女友". */
const isAboutSeveral = ({ body }: Entry): boolean =>
  body.split('\n').filter((line) => FIRST_WORDS.exec(line)?.slice(1).some(isUsualName)).length > 1;

/** The people of a document: the one whom it describes, or those below its headings, in its lists and tables. */
function readDocument(
  top: Entry,
  { path: file, title = titleOfFile(file) }: PeopleDocument,
): readonly Card[] {
  // "人物关系与人物卡" and "势力与人物" have both.
  const hasBoth = /(?:人物|角色)[卡传表]?$/.test(simplified(top.title));
  const isForm = /模[板版]$/.test(title);
  if (isForm || (holdsNobody(plainTitle(top.title)) && !hasBoth)) return [];
  const part = partOfDocument(top.title, file);
  const isPerson = isDescribed(top);
  const titles = [...new Set([top.title, title])];
  const [ofTitle = [], ofFile = []] = titles.map((title) => readPersonHeading(title).names);
  const { below, isGroup } = readBelow(top, ofTitle[0] ?? '');
  // "人物卡" is the title of many, and of one.
  const isOfMany = isGroup && (!isPerson || below.length > 0);
  // Below 洛恩, 高中 and 白塔 are parts of a life, though they look like names.
  const mayBeParts = below.every(
    ({ isSure, place, role }) => !isSure && place === 1 && /^[^老小阿].$/.test(role.name),
  );
  if (isOfMany && !(ofTitle[0] && mayBeParts)) return playing(part, plainTitle(top.title), below);
  const name =
    ofTitle.find((name) => ofFile.includes(name)) ??
    ofTitle[0] ??
    (isPerson ? ofFile[0] : undefined) ??
    (isPerson || below.length === 0 ? namesInRows(factsOf(top))[0] : undefined);
  if (!name)
    return isPerson && partOfMany(top.title) ? [] : playing(part, plainTitle(top.title), below);
  if (!isPerson && !isUsualName(name) && isAboutSeveral(top)) return [];
  const source = { file, heading: name };
  const told = titles.flatMap((title) => cardsOf({ ...top, title, source }));
  const own = told.map((card): Card => ({ ...card, place: 0 }));
  return playing(part, '', own).filter(({ role }) => role.name === name);
}

const allIn = (entry: Entry): readonly Entry[] => [entry, ...entry.below.flatMap(allIn)];

/** 魔法 below 艾莉丝, and again below 凯恩, is no name. */
function partsIn(tops: readonly Entry[]): ReadonlySet<string> {
  const titles = new Set(tops.flatMap(({ title, source }) => [title, titleOfFile(source.file)]));
  const mayBePart = (title: string) =>
    title !== '' &&
    !titles.has(title) &&
    !/[（(]/.test(title) &&
    !isUsualName(title) &&
    !isGroup(plainTitle(title));
  const below = tops
    .flatMap(allIn)
    .flatMap((above) => above.below.map(({ title }) => ({ title, above: above.title })));
  const parts = [...groupBy(below, ({ title }) => title)].filter(([title, places]) => {
    if (places.length === 1 || !mayBePart(title)) return false;
    return new Set(places.flatMap(({ above }) => namesIn(above)[0] ?? [])).size > 1;
  });
  return new Set(parts.map(([title]) => title));
}

/** With all that the document says of somebody. */
function withFacts({ role: own, text, part }: Card): ArchiveRole {
  const role = { ...(part && { kind: part }), ...own };
  const values = parseKeyValues(text).map(({ value }) => value);
  const sentences = text.match(/^(?![^\S\n]*[#|])[^:：\n]+$/gm) ?? [];
  const facts = factsIn([role.title ?? '', ...values, ...sentences]);
  // A position alone may soon be that of somebody else.
  return facts && facts !== role.title ? { ...role, facts } : role;
}

/** How a card says what part its person plays. */
function partOf(card: string): Pick<ArchiveRole, 'kind' | 'status'> {
  const label = firstValue(parseKeyValues(card), ['归类', '类型', '角色类型', 'kind']) ?? '';
  const isIdea = simplified(label) === '构思';
  const kind = isIdea ? 'idea' : (partIn(label) ?? ROLE_KINDS.find((known) => known === label));
  if (kind) return { kind };
  return simplified(card).includes('构思') ? { status: 'idea' } : {};
}

/**
 * The names by which documents call somebody who has another one elsewhere. What stands in brackets is such a name if
 * any document calls somebody so, and no position. A list of all is where an author looks a name up.
 */
function otherNames(cards: readonly Card[]): ReadonlyMap<string, string> {
  const present = new Set(cards.map(({ role }) => role.name));
  const told = cards
    .toSorted((a, b) => b.place - a.place)
    .flatMap(({ role: { name, aliases = [] } }) =>
      aliases.flatMap((other) => (other === name ? [] : { name, other })),
    );
  const names = new Map<string, string>();
  for (const [other, all] of groupBy(told, (one) => one.other)) {
    const [name = '', ...others] = new Set(all.map((one) => one.name));
    // Two may both be a 掌柜.
    if (present.has(other) && others.length === 0 && !names.has(name)) names.set(other, name);
  }
  return names;
}

/** The people of all documents that tell of them. The cards of a short drama say what part each plays. */
export function parsePeople(
  documents: readonly PeopleDocument[],
  isDrama = false,
  told: readonly Told[] = [],
): ArchiveRole[] {
  const parsed = documents.map((document) => ({ ...document, top: topOf(document) }));
  const parts = partsIn(parsed.map(({ top }) => top));
  const places = new Set(told.map(({ source }) => placeKey(source)));
  const withKnown = (entry: Entry): Entry => ({
    ...entry,
    isPart: parts.has(entry.title),
    wasSomebody: places.has(placeKey(entry.source)),
    below: entry.below.map(withKnown),
  });
  const found = parsed.flatMap(({ top, ...document }) => {
    const people = readDocument(withKnown(top), document);
    return isDrama ? people : leadsFirst(people);
  });
  // 康家/康家.md tells of the family when its people lie beside it.
  const folderOf = ({ role, place }: Card) =>
    place === 0 ? parentPath(role.source?.file ?? '') : '';
  const isFolder = (card: Card) =>
    !card.isSure &&
    baseName(folderOf(card)) === card.role.name &&
    found.some((one) => one.role.name !== card.role.name && folderOf(one) === folderOf(card));
  // "- 远房表舅 周小兵" has two names, or one and something else.
  const isVague = ({ role, place, isSure }: Card) =>
    place === 2 && !isSure && /\p{Script=Han}\s+\p{Script=Han}/u.test(role.name);
  // "- 掌门：凌霄子" says what somebody is who is told of elsewhere.
  const called = new Set(found.flatMap(({ role }) => [role.name, ...(role.aliases ?? [])]));
  const isOther = ({ role, text, place }: Card) =>
    place === 2 && text.trim() !== role.name && called.has(text.trim());
  const people = found.filter((card) => ![isFolder, isVague, isOther].some((is) => is(card)));
  const cards = withWholeNames(people, groupOfOffice);
  const names = otherNames(cards);
  const named = groupBy(cards, ({ role }) => names.get(role.name) ?? role.name);
  return [...named].flatMap(([name, own]) => {
    const called = own.flatMap(({ role }) => [role.name, ...(role.aliases ?? [])]);
    const aliases = [...new Set(called)].filter((other) => other !== name);
    const roles = own
      .toSorted((a, b) => a.place - b.place)
      .map((card) => {
        const { aliases: _, ...role } = withFacts(card);
        const part = isDrama && partOf(card.text);
        return { ...role, name, ...part, ...(aliases.length > 0 && { aliases }) };
      });
    // What the first says stands, the others fill what it leaves out.
    return Object.assign({}, ...roles.toReversed()) as ArchiveRole;
  });
}

/** The people of one document: an index of many, or the file of one. */
export const parseCharacters = (text: string, path: string): ArchiveRole[] =>
  parsePeople([{ text, path }]);

export const parseDramaCharacters = (text: string, path: string): ArchiveRole[] =>
  parsePeople([{ text, path }], true);
