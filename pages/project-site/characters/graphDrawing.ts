import {
  type Box,
  buildCharacterVisuals,
  type CharacterVisuals,
  GRAPH_EDGE_CURVE,
  GRAPH_VIEW_HEIGHT,
  GROUP_BOX_HEADER,
  GROUP_MEMBER_HEIGHT,
  GROUP_MEMBER_PAD,
  GROUP_MEMBER_STEP_X,
  GROUP_MEMBER_STEP_Y,
  GROUP_MEMBER_WIDTH,
  type GraphNode,
  isSameColumn,
  middleOf,
  type PaletteSlot,
  UNGROUPED_COLOR_INDEX,
  UNGROUPED_FACTION_KEY,
} from '../../../shared/characterGraph';
import { groupBy } from '../../../shared/groupBy';
import type {
  ArchiveRole,
  ProjectArchive,
  RoleFaction,
  RoleKind,
} from '../../../shared/records/archive';
import type { Keyed } from '../pieces/withKeys';
import { type Label, placeTies } from './graphLabels';
import { roleKindLabel, roleKindOf, rolesWithKeys } from './roles';

export type Characters = NonNullable<ProjectArchive['characters']>;

export interface DrawnPerson {
  /** That of the role which the card opens. */
  readonly key: string;
  readonly name: string;
  /** Who this is, for those who do not see where the card stands. */
  readonly label: string;
  readonly kind: RoleKind;
  readonly box: Box;
  readonly color?: string;
}

export interface Line {
  readonly path: string;
  readonly isIdea: boolean;
}

export interface DrawnFaction {
  readonly key: string;
  readonly title: string;
  readonly box: Box;
  readonly color?: string;
  readonly people: readonly DrawnPerson[];
}

/** All that is drawn, in units of the canvas. In the lead-centred graph people stand in no box. */
export interface GraphDrawing {
  readonly height: number;
  readonly lines: readonly Line[];
  readonly labels: readonly Label[];
  readonly factions: readonly DrawnFaction[];
  readonly people: readonly DrawnPerson[];
}

export type GraphMode = 'radial' | 'group';

const ROOM_BELOW = 40;

const heightFor = (boxes: readonly Box[]): number =>
  Math.max(GRAPH_VIEW_HEIGHT, ...boxes.map(({ y, h }) => y + h + ROOM_BELOW));

/** The stored graph, unless people have come or gone since it was drawn. */
function graphOf({ roles = [], factions, graph }: Characters): CharacterVisuals['graph'] {
  const nodes = graph?.radial?.nodes;
  const drawn = new Set(nodes?.map(({ id }) => id));
  const isWhole = nodes?.length === roles.length && roles.every(({ name }) => drawn.has(name));
  return graph && nodes && (isWhole || nodes.length === 0)
    ? graph
    : buildCharacterVisuals(roles, factions).graph;
}

const factionKey = ({ key }: RoleFaction, index: number): string => key || `slot-${index + 1}`;

/** The colour of a faction: the slot at its place in the list, beginning anew after the last one. */
export function factionColorOf(
  key: string,
  factions: readonly RoleFaction[],
  palette: readonly PaletteSlot[],
): string | undefined {
  if (palette.length === 0) return undefined;
  const place =
    key === UNGROUPED_FACTION_KEY
      ? UNGROUPED_COLOR_INDEX
      : factions.findIndex((faction, index) => factionKey(faction, index) === key);
  return palette[place % palette.length]?.color;
}

/** The names of each faction: whoever is in several stands in the first, who is in none apart. */
function groupNames(
  roles: readonly ArchiveRole[],
  factions: readonly RoleFaction[],
): ReadonlyMap<string, readonly string[]> {
  const left = new Set(roles.map(({ name }) => name));
  const groups = new Map<string, string[]>();
  factions.forEach((faction, index) => {
    const key = factionKey(faction, index);
    const names = (faction.members ?? []).filter((name) => left.delete(name));
    groups.set(key, [...(groups.get(key) ?? []), ...names]);
  });
  return groups.set(UNGROUPED_FACTION_KEY, [...left]);
}

/** Of several people with one name each card opens another one. */
function rolesInTurn(roles: readonly Keyed<ArchiveRole>[]) {
  const left = groupBy(roles, ({ entry }) => entry.name);
  return ({ id, kind }: GraphNode): Keyed<ArchiveRole> | undefined => {
    const namesakes = left.get(id) ?? [];
    const same = namesakes.findIndex(({ entry }) => roleKindOf(entry) === kind);
    return namesakes.splice(Math.max(0, same), 1)[0];
  };
}

/** From card to card: straight down within a column, else a curve that leaves both sideways. */
export function edgePath(from: Box, to: Box): string {
  if (isSameColumn(from, to)) {
    const [upper, lower] = to.y < from.y ? [to, from] : [from, to];
    return `M${middleOf(upper).x} ${upper.y + upper.h}V${lower.y}`;
  }
  const [left, right] = to.x < from.x ? [to, from] : [from, to];
  const start = { x: left.x + left.w, y: middleOf(left).y };
  const end = { x: right.x, y: middleOf(right).y };
  const reach = GRAPH_EDGE_CURVE * (end.x - start.x);
  return `M${start.x} ${start.y}C${start.x + reach} ${start.y} ${end.x - reach} ${end.y} ${end.x} ${end.y}`;
}

const LABEL_HEIGHT = 30;
const LABEL_GAP = 8;

function drawRadial(characters: Characters, graph: CharacterVisuals['graph']): GraphDrawing {
  const { roles = [], factions = [], palette = [] } = characters;
  const { nodes, edges } = graph.radial;
  const colors = new Map<string, string | undefined>();
  for (const [key, names] of groupNames(roles, factions)) {
    if (key === UNGROUPED_FACTION_KEY) continue;
    for (const name of names) colors.set(name, factionColorOf(key, factions, palette));
  }
  const roleOf = rolesInTurn(rolesWithKeys(roles));
  const boxes = new Map(nodes.map((node) => [node.id, node]));
  const drawn = edges.flatMap((edge) => {
    const from = boxes.get(edge.from);
    const to = boxes.get(edge.to);
    return from && to
      ? [{ ...edge, isIdea: edge.status === 'idea', fromBox: from, toBox: to }]
      : [];
  });
  return {
    height: heightFor(nodes),
    lines: drawn.map(({ fromBox, toBox, isIdea }) => ({ path: edgePath(fromBox, toBox), isIdea })),
    labels: drawn.flatMap(({ label, x, y, isIdea, fromBox, toBox }) => {
      if (!label) return [];
      const [left, right] = fromBox.x < toBox.x ? [fromBox, toBox] : [toBox, fromBox];
      const room = 2 * (Math.min(x - left.x - left.w, right.x - x) - LABEL_GAP);
      const w = Math.max(LABEL_HEIGHT, room);
      const box = { x: x - w / 2, y: y - LABEL_HEIGHT / 2, w, h: LABEL_HEIGHT };
      return [{ text: label, box, isUpright: false, isIdea }];
    }),
    factions: [],
    people: nodes.flatMap((node) => {
      const role = roleOf(node);
      if (!role) return [];
      const { title } = role.entry;
      return [
        {
          key: role.key,
          name: node.id,
          label: `${node.id} ${roleKindLabel(node)}${title ? ` · ${title}` : ''}`,
          kind: node.kind,
          box: node,
          color: colors.get(node.id),
        },
      ];
    }),
  };
}

const memberBox = (box: Box, index: number): Box => ({
  x: box.x + GROUP_MEMBER_PAD + (index % 2) * GROUP_MEMBER_STEP_X,
  y: box.y + GROUP_BOX_HEADER + Math.floor(index / 2) * GROUP_MEMBER_STEP_Y,
  w: GROUP_MEMBER_WIDTH,
  h: GROUP_MEMBER_HEIGHT,
});

function drawGroup(characters: Characters, graph: CharacterVisuals['graph']): GraphDrawing {
  const { roles = [], factions = [], palette = [] } = characters;
  const { factions: boxes, edges } = graph.group;
  const groups = groupNames(roles, factions);
  const kindOf = new Map(roles.toReversed().map((role) => [role.name, roleKindOf(role)]));
  const boxOf = new Map(boxes.map((box) => [box.key, box]));
  const ties = edges.flatMap(({ from, to, label }) => {
    const start = boxOf.get(from);
    const end = boxOf.get(to);
    return start && end ? [{ from: start, to: end, label }] : [];
  });
  return {
    height: heightFor(boxes),
    lines: ties.map(({ from, to }) => {
      const [start, end] = [middleOf(from), middleOf(to)];
      return { path: `M${start.x} ${start.y}L${end.x} ${end.y}`, isIdea: false };
    }),
    labels: placeTies(ties, boxes),
    factions: boxes.map((box) => {
      const faction = factions.find((entry, index) => factionKey(entry, index) === box.key);
      const name = box.key === UNGROUPED_FACTION_KEY ? '构思 · 未归类' : faction?.label || box.key;
      const color = factionColorOf(box.key, factions, palette);
      const names = groups.get(box.key) ?? [];
      return {
        key: box.key,
        title: `${name} · ${names.length} 人`,
        box,
        color,
        people: names.map((person, index) => ({
          key: person,
          name: person,
          label: person,
          kind: kindOf.get(person) ?? 'support',
          box: memberBox(box, index),
          color,
        })),
      };
    }),
    people: [],
  };
}

/** Null when there is nobody to draw. */
export function drawGraph(characters: Characters, mode: GraphMode): GraphDrawing | null {
  const graph = graphOf(characters);
  if (graph.radial.nodes.length === 0) return null;
  return mode === 'radial' ? drawRadial(characters, graph) : drawGroup(characters, graph);
}
