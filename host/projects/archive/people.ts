import { stripFileExtension } from '../../../lib/manuscript';
import { baseName } from '../../../shared/paths';
import type { ArchiveRole, RoleKind } from '../../../shared/records/archive';
import { type HeadingNode, parseByHeading } from './headings';
import { firstValue, type KeyValueRow, parseKeyValues } from './keyValues';
import {
  holdsNobody,
  isGroup,
  isPart,
  isPersonSection,
  plainTitle,
  readPersonHeading,
} from './personNames';

const ROLE_FIELD_ALIASES = {
  name: ['名字', '姓名', '名称', 'name'],
  title: ['身份', '定位', '头衔', '职业', 'title'],
  motivation: ['动机', '目标', '诉求', 'motivation'],
  arc: ['弧光', '弧线', '成长', 'arc'],
};

/** A person, and all that the document says of this one. */
interface Card {
  readonly role: ArchiveRole;
  readonly text: string;
}

function fieldsOf(rows: readonly KeyValueRow[]) {
  const title = firstValue(rows, ROLE_FIELD_ALIASES.title);
  const motivation = firstValue(rows, ROLE_FIELD_ALIASES.motivation);
  const arc = firstValue(rows, ROLE_FIELD_ALIASES.arc);
  return { ...(title && { title }), ...(motivation && { motivation }), ...(arc && { arc }) };
}

const textOf = ({ body = '', children }: HeadingNode): string =>
  [body, ...children.map(textOf)].join('\n');

const nameRowOf = (text: string): string | undefined =>
  firstValue(parseKeyValues(text), ROLE_FIELD_ALIASES.name);

/** What some programs write above a document tells of the document, not of the person. */
const withoutFrontMatter = (text: string) => text.replace(/^---\r?\n.*?\n---\r?\n/s, '');

const isSection = ({ title }: HeadingNode) => isPersonSection(plainTitle(title));
const isGroupHeading = ({ title }: HeadingNode) => isGroup(plainTitle(title));

/** Under a heading that names only a part, the name may stand in a row: "## 主角", then "姓名：陈默". */
function readCard(node: HeadingNode): Card | undefined {
  const { source, body = '', children } = node;
  const { names, isLabelled: _, ...heading } = readPersonHeading(node.title);
  const told = [body, ...children.filter(isSection).map(textOf)].join('\n');
  const name = names[0] ?? nameRowOf(told);
  if (!name) return undefined;
  const role = { name, source, ...heading, ...fieldsOf(parseKeyValues(body)) };
  return { role, text: textOf(node) };
}

function collectCards(node: HeadingNode): Card[] {
  if (holdsNobody(plainTitle(node.title)) || isSection(node)) return [];
  const card = isGroupHeading(node) ? undefined : readCard(node);
  return card ? [card] : node.children.flatMap(collectCards);
}

/** One row for each name: what the first says of a person stands, the others fill what it leaves out. */
export function uniteRoles(roles: readonly ArchiveRole[]): ArchiveRole[] {
  const known = new Map<string, ArchiveRole>();
  for (const role of roles) known.set(role.name, { ...role, ...known.get(role.name) });
  return [...known.values()];
}

/** Leads come first, since the relation graph centres on one. */
function leadsFirst(roles: readonly ArchiveRole[]): ArchiveRole[] {
  const isLead = ({ kind }: ArchiveRole) => kind === 'lead';
  return [...roles.filter(isLead), ...roles.filter((role) => !isLead(role))];
}

const titleOfFile = (path: string) => stripFileExtension(baseName(path));

/**
 * The heading that all of a document stands under. Where an author wrote none, but began with the
 * first person or section at once, the name of the file stands for it.
 */
function topOf(nodes: readonly HeadingNode[], file: string): HeadingNode {
  const title = titleOfFile(file);
  const [first] = nodes;
  const isTitle =
    first?.level === 1 &&
    (nodes.length === 1 ||
      !(isPart(plainTitle(first.title)) || readPersonHeading(first.title).names.length > 0));
  const isOnly = nodes.length === 1 && first && !isSection(first);
  if (first && (isTitle || isOnly)) return first;
  return { level: 0, title, children: nodes, source: { file, heading: title } };
}

const isLabelled = ({ title }: HeadingNode): boolean => {
  const heading = readPersonHeading(title);
  return heading.isLabelled && (heading.names.length > 0 || isPart(plainTitle(title)));
};
const isMemberList = ({ title }: HeadingNode) => /(?:成员|名单|名录)$/.test(plainTitle(title));

/** Whose description a document is, when it is that of one person. */
function findOwner(top: HeadingNode, file: string): string | undefined {
  const { children, body = '' } = top;
  const ofFile = readPersonHeading(titleOfFile(file));
  const { names } = readPersonHeading(top.title);
  const shared = names.find((name) => ofFile.names.includes(name));
  if (children.some(isLabelled)) return undefined;
  if (shared) return children.some(isMemberList) ? undefined : shared;
  if (children.some(isGroupHeading)) return undefined;
  // "剧档案 · 卡恩" names a kind of document before the person.
  const name = names[1] ?? names[0];
  if (children.some(isSection)) return name ?? ofFile.names[0] ?? nameRowOf(textOf(top));
  const isDescribed = Object.keys(fieldsOf(parseKeyValues(body))).length > 0;
  return isDescribed || isPart(plainTitle(titleOfFile(file))) ? name : undefined;
}

function readCards(text: string, file: string): Card[] {
  const nodes = parseByHeading(text, file);
  const top = topOf(nodes, file);
  const of = (name: string | undefined): Card[] => {
    if (!name) return [];
    const kinds = [top.title, titleOfFile(file)].map((title) => readPersonHeading(title));
    const kind = kinds.find((heading) => heading.isLabelled)?.kind;
    const role = { name, source: { file, heading: name }, ...(kind && { kind }) };
    return [{ role: { ...role, ...fieldsOf(parseKeyValues(withoutFrontMatter(text))) }, text }];
  };
  const owner = findOwner(top, file);
  if (owner) return of(owner);
  if (holdsNobody(plainTitle(top.title)) && !/[卡传表]$/.test(top.title)) return [];
  const cards = top.children.flatMap(collectCards);
  if (cards.length > 0) return cards;
  const { names } = readPersonHeading(top.title);
  return of(nameRowOf(text) ?? names[1] ?? names[0]);
}

/** The people of a novel's character document: an index of many, or the file of one. */
export const parseCharacters = (text: string, file: string): ArchiveRole[] =>
  leadsFirst(uniteRoles(readCards(text, file).map(({ role }) => role)));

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

/** The people of a short drama's document, whose cards say what part each plays. */
export const parseDramaCharacters = (text: string, file: string): ArchiveRole[] =>
  uniteRoles(readCards(text, file).map(({ role, text: card }) => ({ ...partOf(card), ...role })));
