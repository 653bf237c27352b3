import { isRecord, listOf, parseJson } from '../../../shared/jsonValues';

const ITEM_IDS = [
  'new-project',
  'ai-imitation',
  'skills',
  'daily',
  'ai-tools',
  'automation',
] as const;
const TOOL_IDS = ['detect', 'book-deconstruction'] as const;

export type SidebarItemId = (typeof ITEM_IDS)[number];
export type AiToolId = (typeof TOOL_IDS)[number];

export interface AiToolItem {
  readonly id: AiToolId;
  readonly enabled: boolean;
}

export interface SidebarMenuItem {
  readonly id: SidebarItemId;
  readonly enabled: boolean;
  /** Only the group of AI tools has them. */
  readonly children?: readonly AiToolItem[];
}

interface Switch {
  readonly id: string;
  readonly enabled: boolean;
  readonly children?: unknown;
}

const allTools = TOOL_IDS.map((id) => ({ id, enabled: true }));
const defaultItem = (id: SidebarItemId): SidebarMenuItem => ({
  id,
  enabled: true,
  ...(id === 'ai-tools' && { children: allTools }),
});

export const defaultSidebarMenuConfig: readonly SidebarMenuItem[] = ITEM_IDS.map(defaultItem);

/** The well-formed entries of a list, the first of each id. */
function switchesOf(items: unknown): Switch[] {
  const switches = new Map<string, Switch>();
  for (const item of listOf(items).filter(isRecord)) {
    const { id, enabled, children } = item;
    if (typeof id !== 'string' || typeof enabled !== 'boolean' || switches.has(id)) continue;
    switches.set(id, { id, enabled, children });
  }
  return [...switches.values()];
}

/** The first version only switches things on and off; the group follows its tools. */
function applySidebarMenuV1(items: unknown): SidebarMenuItem[] {
  const switches = new Map(switchesOf(items).map(({ id, enabled }) => [id, enabled]));
  const isOn = (id: string) => switches.get(id) ?? true;
  return ITEM_IDS.map((id) => {
    if (id !== 'ai-tools') return { id, enabled: isOn(id) };
    const children = TOOL_IDS.map((tool) => ({ id: tool, enabled: isOn(tool) }));
    return { id, enabled: children.some(({ enabled }) => enabled), children };
  });
}

const isKnown = <Id extends string>(ids: readonly Id[], id: string): id is Id =>
  (ids as readonly string[]).includes(id);

function mergeAiToolsChildren(children: unknown): AiToolItem[] {
  const kept = switchesOf(children).flatMap(({ id, enabled }) =>
    isKnown(TOOL_IDS, id) ? [{ id, enabled }] : [],
  );
  return [...kept, ...allTools.filter((tool) => !kept.some(({ id }) => id === tool.id))];
}

/** The second version also orders; what it does not name goes where it stands by default. */
function mergeSidebarMenuV2(items: unknown): SidebarMenuItem[] {
  const menu = switchesOf(items).flatMap(({ id, enabled, children }): SidebarMenuItem[] => {
    if (!isKnown(ITEM_IDS, id)) return [];
    if (id !== 'ai-tools') return [{ id, enabled }];
    return [{ id, enabled, children: mergeAiToolsChildren(children) }];
  });
  const positionOf = (id: SidebarItemId) => ITEM_IDS.indexOf(id);
  for (const id of ITEM_IDS) {
    if (menu.some((item) => item.id === id)) continue;
    const next = menu.findIndex((item) => positionOf(item.id) > positionOf(id));
    menu.splice(next < 0 ? menu.length : next, 0, defaultItem(id));
  }
  return menu;
}

/** The menu as the maker's configuration wants it; anything unreadable gives the built-in one. */
export function parseSidebarMenuConfig(value: unknown): readonly SidebarMenuItem[] {
  const config = typeof value === 'string' ? parseJson(value) : undefined;
  if (!isRecord(config) || !Array.isArray(config.items)) return defaultSidebarMenuConfig;
  if (config.version === 1) return applySidebarMenuV1(config.items);
  return config.version === 2 ? mergeSidebarMenuV2(config.items) : defaultSidebarMenuConfig;
}
