import { FACTION_COLOR_VARS, type FactionColor } from '../lib/worldMap';
import { isFilledText, isRecord, listOf } from './jsonValues';
import type { CanonStatus, RoleKind } from './records/archive';

export const GRAPH_VIEW_WIDTH = 980;
export const GRAPH_VIEW_HEIGHT = 640;
/** How far the ends of a curved edge reach out, as a share of its width. */
export const GRAPH_EDGE_CURVE = 0.45;

const LEAD_CARD = { w: 150, h: 56 };
const ROLE_CARD = { w: 110, h: 46 };
const LEFT_COLUMN = { x: 82, step: 62 };
const RIGHT_COLUMN = { x: 700, step: 70 };
const COLUMN_TOP_MINIMUM = 8;
const SAME_COLUMN_TOLERANCE = 8;

const BOXES_PER_ROW = 3;
const BOX_WIDTH = 280;
const BOX_GAP = 30;
const BOX_MARGIN = 40;
export const GROUP_BOX_HEADER = 30;
export const GROUP_MEMBER_WIDTH = 120;
export const GROUP_MEMBER_HEIGHT = 34;
export const GROUP_MEMBER_STEP_X = 128;
export const GROUP_MEMBER_STEP_Y = 42;
export const GROUP_MEMBER_PAD = 14;

export const UNGROUPED_FACTION_KEY = '__ungrouped';
/** The grey one: people without a faction are undecided, not a faction of their own. */
export const UNGROUPED_COLOR_INDEX = 4;

export interface PaletteSlot {
  readonly key: string;
  readonly color: FactionColor;
  readonly occupied: boolean;
}

export interface Box {
  readonly x: number;
  readonly y: number;
  readonly w: number;
  readonly h: number;
}

export interface GraphNode extends Box {
  /** The person's name. */
  readonly id: string;
  readonly kind: RoleKind;
}

export interface GraphEdge extends GroupEdge {
  readonly type?: string;
  readonly status?: CanonStatus;
}

export interface FactionBox extends Box {
  readonly key: string;
}

export interface GroupEdge {
  readonly from: string;
  readonly to: string;
  readonly label?: string;
  /** The middle of the label. */
  readonly x: number;
  readonly y: number;
}

export interface CharacterVisuals {
  readonly palette: readonly PaletteSlot[];
  readonly graph: {
    readonly radial: { readonly nodes: readonly GraphNode[]; readonly edges: readonly GraphEdge[] };
    readonly group: {
      readonly factions: readonly FactionBox[];
      readonly edges: readonly GroupEdge[];
    };
  };
}

interface Person {
  readonly name: string;
  readonly kind?: RoleKind;
  readonly status?: CanonStatus;
  readonly relations: readonly {
    readonly target?: string;
    readonly type?: string;
    readonly status?: CanonStatus;
  }[];
}

interface Faction {
  readonly key: string;
  readonly members: readonly unknown[];
}

export const ROLE_LABELS: Readonly<Record<RoleKind, string>> = {
  lead: '主角',
  support: '配角',
  villain: '反派',
  idea: '构思',
};
export const ROLE_KINDS = Object.keys(ROLE_LABELS) as readonly RoleKind[];
const STATUSES: readonly CanonStatus[] = ['canon', 'idea'];

const filled = (value: unknown) => (isFilledText(value) ? value : undefined);

const readPeople = (roles: unknown): Person[] =>
  listOf(roles)
    .filter(isRecord)
    .flatMap((role) => {
      const name = filled(role.name);
      if (!name) return [];
      const relations = listOf(role.relations)
        .filter(isRecord)
        .map(({ target, type, status }) => ({
          target: filled(target),
          type: filled(type),
          status: STATUSES.find((known) => known === status),
        }));
      return {
        name,
        kind: ROLE_KINDS.find((known) => known === role.kind),
        status: STATUSES.find((known) => known === role.status),
        relations,
      };
    });

const readFactions = (factions: unknown): Faction[] =>
  listOf(factions)
    .filter(isRecord)
    .map(({ key, members }, index) => ({
      key: filled(key) ?? `slot-${index + 1}`,
      members: listOf(members),
    }));

const factionOf = (factions: readonly Faction[], name: string) =>
  factions.findIndex(({ members }) => members.includes(name));

export const middleOf = ({ x, y, w, h }: Box) => ({ x: x + w / 2, y: y + h / 2 });

export const isSameColumn = (
  left: { readonly x: number; readonly w: number },
  right: { readonly x: number; readonly w: number },
): boolean => Math.abs(left.x + left.w / 2 - (right.x + right.w / 2)) <= SAME_COLUMN_TOLERANCE;

const orderByFaction = (people: readonly Person[], factions: readonly Faction[]): Person[] => {
  const placeOf = new Map(
    people.map(({ name }) => {
      const place = factionOf(factions, name);
      return [name, place < 0 ? factions.length : place];
    }),
  );
  return people.toSorted((a, b) => (placeOf.get(a.name) ?? 0) - (placeOf.get(b.name) ?? 0));
};

/** Moves people from the end of the longer column until both are about as long. */
function balance(longer: Person[], shorter: Person[]): void {
  while (longer.length > shorter.length + 1) shorter.push(...longer.splice(-1));
}

type Radial = CharacterVisuals['graph']['radial'];

function buildRadial(people: readonly Person[], factions: readonly Faction[]): Radial {
  const lead = people.find(({ kind }) => kind === 'lead') ?? people[0];
  if (!lead) return { nodes: [], edges: [] };
  const centre: GraphNode = {
    id: lead.name,
    x: (GRAPH_VIEW_WIDTH - LEAD_CARD.w) / 2,
    y: (GRAPH_VIEW_HEIGHT - LEAD_CARD.h) / 2,
    ...LEAD_CARD,
    kind: lead.kind ?? 'lead',
  };
  const others = orderByFaction(
    people.filter((person) => person !== lead),
    factions,
  );
  const left = others.filter(({ kind }) => kind !== 'villain');
  const right = others.filter(({ kind }) => kind === 'villain');
  balance(left, right);
  balance(right, left);

  const buildColumn = (column: readonly Person[], { x, step }: typeof LEFT_COLUMN): Radial => {
    const height = (column.length - 1) * step + ROLE_CARD.h;
    const top = Math.max(COLUMN_TOP_MINIMUM, Math.round((GRAPH_VIEW_HEIGHT - height) / 2));
    const nodes = column.map(({ name, kind = 'support' }, index) => ({
      id: name,
      x,
      y: top + index * step,
      ...ROLE_CARD,
      kind,
    }));
    const isLeft = x < centre.x;
    const edgeMiddle = isLeft ? (x + ROLE_CARD.w + centre.x) / 2 : (x + centre.x + centre.w) / 2;
    const spokes = nodes.map((node, index): GraphEdge => {
      const person = column[index];
      // The agent writes a relation on one of the two rows, mostly on that of the lead.
      const relation =
        person?.relations.find(({ target }) => target === lead.name) ??
        lead.relations.find(({ target }) => target === node.id);
      return {
        from: lead.name,
        to: node.id,
        ...(relation?.type && { type: relation.type, label: relation.type }),
        status: relation?.status ?? person?.status ?? 'canon',
        x: Math.round(edgeMiddle),
        y: Math.round((middleOf(node).y + middleOf(centre).y) / 2),
      };
    });
    const links = nodes.flatMap((upper, index): GraphEdge[] => {
      const lower = nodes[index + 1];
      const faction = factionOf(factions, upper.id);
      if (!lower || faction < 0 || faction !== factionOf(factions, lower.id)) return [];
      const y = Math.round((upper.y + upper.h + lower.y) / 2);
      return [{ from: upper.id, to: lower.id, x: middleOf(upper).x, y }];
    });
    return { nodes, edges: [...spokes, ...links] };
  };
  const columns = [buildColumn(left, LEFT_COLUMN), buildColumn(right, RIGHT_COLUMN)];
  return {
    nodes: [centre, ...columns.flatMap(({ nodes }) => nodes)],
    edges: columns.flatMap(({ edges }) => edges),
  };
}

const boxHeight = (memberCount: number) =>
  GROUP_BOX_HEADER +
  (Math.ceil(memberCount / 2) - 1) * GROUP_MEMBER_STEP_Y +
  GROUP_MEMBER_HEIGHT +
  GROUP_MEMBER_PAD;

function placeBoxes(groups: readonly { key: string; size: number }[]): FactionBox[] {
  const heights = groups.map(({ size }) => boxHeight(size));
  const rowTop = (row: number): number => {
    if (row === 0) return BOX_MARGIN;
    const above = heights.slice((row - 1) * BOXES_PER_ROW, row * BOXES_PER_ROW);
    return rowTop(row - 1) + Math.max(...above) + BOX_GAP;
  };
  return groups.map(({ key, size }, index) => ({
    key,
    x: BOX_MARGIN + (index % BOXES_PER_ROW) * (BOX_WIDTH + BOX_GAP),
    y: rowTop(Math.floor(index / BOXES_PER_ROW)),
    w: BOX_WIDTH,
    h: boxHeight(size),
  }));
}

function buildGroup(
  people: readonly Person[],
  factions: readonly Faction[],
): CharacterVisuals['graph']['group'] {
  const names = new Set(people.map(({ name }) => name));
  /** Each person sits in one box: that of the first faction which lists the name. */
  const groupOf = (name: string) =>
    factions[factionOf(factions, name)]?.key ?? UNGROUPED_FACTION_KEY;
  const sizes = new Map<string, number>();
  for (const { key } of factions) sizes.set(key, 0);
  sizes.set(UNGROUPED_FACTION_KEY, 0);
  for (const name of names) sizes.set(groupOf(name), (sizes.get(groupOf(name)) ?? 0) + 1);
  const boxes = placeBoxes(
    [...sizes].filter(([, size]) => size > 0).map(([key, size]) => ({ key, size })),
  );

  const edges = new Map<string, GroupEdge>();
  for (const { name, relations } of people) {
    const from = boxes.find(({ key }) => key === groupOf(name));
    for (const { target, type } of relations) {
      if (!target || !names.has(target)) continue;
      const to = boxes.find(({ key }) => key === groupOf(target));
      if (!from || !to || from === to) continue;
      const identity = [...[from.key, to.key].sort(), type ?? ''].join('|');
      if (edges.has(identity)) continue;
      const [start, end] = [middleOf(from), middleOf(to)];
      edges.set(identity, {
        from: from.key,
        to: to.key,
        ...(type && { label: type }),
        x: Math.round((start.x + end.x) / 2),
        y: Math.round((start.y + end.y) / 2),
      });
    }
  }
  return { factions: boxes, edges: [...edges.values()] };
}

const buildCharacterPalette = (factions: readonly Faction[]): PaletteSlot[] =>
  FACTION_COLOR_VARS.map((color, index) => ({
    key: factions[index]?.key ?? `slot-${index + 1}`,
    color,
    occupied: index < factions.length,
  }));

/**
 * Places people and factions on the canvas. The rows come as the archive holds them, so whatever
 * has no name or is no record is passed over.
 */
export function buildCharacterVisuals(roles?: unknown, factions?: unknown): CharacterVisuals {
  const people = readPeople(roles);
  const groups = readFactions(factions);
  return {
    palette: buildCharacterPalette(groups),
    graph: { radial: buildRadial(people, groups), group: buildGroup(people, groups) },
  };
}
