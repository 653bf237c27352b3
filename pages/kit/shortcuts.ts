/** The keys of the main window, as macOS and the other systems write them. */
export const shortcutKeys = {
  cancelGeneration: ['⌘.', 'Ctrl+.'],
  conversationSearch: ['⌘K', 'Ctrl+K'],
  filesTab: ['⌘⌥1', 'Ctrl+Alt+1'],
  fileSearch: ['⌘⇧F', 'Ctrl+Shift+F'],
  internalSettings: ['⌘;', 'Ctrl+;'],
  newConversation: ['⌘N', 'Ctrl+N'],
  rightPanel: ['⌘J', 'Ctrl+J'],
  saveFile: ['⌘S', 'Ctrl+S'],
  settings: ['⌘,', 'Ctrl+,'],
  skillsPage: ['⌘⇧S', 'Ctrl+Shift+S'],
} as const;

export type ShortcutId = keyof typeof shortcutKeys;

export function isMacPlatform(): boolean {
  const platform = globalThis.window?.quenda?.platform;
  if (platform) return platform === 'darwin';
  return /mac|iphone|ipad|ipod/i.test(globalThis.navigator?.platform ?? '');
}

/** A tooltip that also tells the keys: "展开右侧面板 (⌘J)". */
export function withShortcutHint(label: string, id: ShortcutId): string {
  const [mac, others] = shortcutKeys[id];
  return `${label} (${isMacPlatform() ? mac : others})`;
}

export const modifierKeyLabel = (key: string | number): string =>
  isMacPlatform() ? `⌘${key}` : `Ctrl+${key}`;

type Keys = Pick<KeyboardEvent, 'code' | 'key' | 'metaKey' | 'ctrlKey' | 'shiftKey' | 'altKey'>;

interface Modifiers {
  readonly shift?: boolean;
  readonly alt?: boolean;
}

function hasModifiers(event: Keys, { shift = false, alt = false }: Modifiers): boolean {
  const [primary, other] = isMacPlatform()
    ? [event.metaKey, event.ctrlKey]
    : [event.ctrlKey, event.metaKey];
  return primary && !other && event.shiftKey === shift && event.altKey === alt;
}

/** By the key's place on the keyboard, so that it works in every layout. */
export const matchesShortcut = (event: Keys, code: string, modifiers: Modifiers = {}): boolean =>
  event.code === code && hasModifiers(event, modifiers);

export const matchesDigitShortcut = (
  event: Keys,
  digit: number,
  modifiers: Modifiers = {},
): boolean =>
  (event.code === `Digit${digit}` || event.key === String(digit)) && hasModifiers(event, modifiers);
