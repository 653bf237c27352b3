import { isRecord, type JsonRecord, listOf, textOf } from '../../shared/jsonValues';
import { PROMPT_SHORTCUT_PAGE, type PromptShortcut } from '../../shared/records/feeds';

const pages: readonly unknown[] = Object.values(PROMPT_SHORTCUT_PAGE);

const isPage = (value: unknown): value is PromptShortcut['page'] => pages.includes(value);

/** The site writes names in two ways. */
const first = (record: JsonRecord, ...names: readonly string[]): unknown =>
  names.map((name) => record[name]).find((value) => value !== undefined && value !== null);

const finite = (value: unknown): number | undefined => {
  const number = Number(value ?? Number.NaN);
  return Number.isFinite(number) ? number : undefined;
};

function shortcutFrom(value: unknown): PromptShortcut | undefined {
  if (!isRecord(value)) return undefined;
  const title = textOf(value.title);
  const page = Number(first(value, 'page', 'pageType', 'page_type') ?? Number.NaN);
  if (!title || !isPage(page)) return undefined;
  const targets = first(value, 'targets', 'target');
  return {
    id: textOf(value.id) ?? `${page}:${title}`,
    title,
    prompt: textOf(first(value, 'prompt', 'prompt_text')) ?? '',
    expertId: textOf(first(value, 'expertId', 'expert_id')),
    page,
    kind: value.kind === 'category' ? 'category' : 'suggestion',
    parentId: textOf(first(value, 'parentId', 'parent_id')),
    icon: textOf(value.icon),
    note: textOf(value.note),
    targets: targets === 'pc' || targets === 'web' ? targets : 'both',
    enabled: Boolean(first(value, 'enabled', 'is_enabled') ?? true),
    sortOrder: finite(first(value, 'sortOrder', 'sort_order')),
  };
}

const enabledShortcuts = (values: readonly unknown[]): PromptShortcut[] =>
  values
    .map(shortcutFrom)
    .filter((shortcut) => shortcut !== undefined)
    .filter(({ enabled }) => enabled);

/** A category with the prompts in it. One without a usable prompt would lead nowhere. */
function guideShortcuts(value: unknown): PromptShortcut[] {
  const id = isRecord(value) && textOf(value.id);
  const title = isRecord(value) && textOf(value.title);
  if (!id || !title) return [];
  const page = PROMPT_SHORTCUT_PAGE.fallback;
  const items = enabledShortcuts(
    listOf(value.items).map((item) => (isRecord(item) ? { ...item, page } : item)),
  ).filter(({ prompt }) => prompt !== '');
  if (items.length === 0) return [];
  const { targets } = value;
  const category: PromptShortcut = {
    id,
    title,
    prompt: '',
    page,
    kind: 'category',
    icon: textOf(value.icon),
    targets: targets === 'pc' || targets === 'web' ? targets : 'both',
    enabled: true,
    sortOrder: finite(first(value, 'sortOrder', 'sort_order')),
  };
  return [category, ...items.map((item) => ({ ...item, parentId: id }))];
}

/** The site's answer in the order in which the pages show it. */
export function promptShortcutsFrom(answer: unknown): PromptShortcut[] {
  const record = isRecord(answer) ? answer : {};
  const lists = [answer, record.promptShortcuts, record.prompt_shortcuts, record.items];
  return [
    ...enabledShortcuts(listOf(lists.find(Array.isArray))),
    ...listOf(record.guide).flatMap(guideShortcuts),
  ].sort(
    (a, b) =>
      a.page - b.page ||
      (a.sortOrder ?? 0) - (b.sortOrder ?? 0) ||
      a.title.localeCompare(b.title, 'zh-CN'),
  );
}
