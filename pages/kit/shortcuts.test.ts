import { afterEach, expect, test, vi } from 'vitest';
import { matchesShortcut, withShortcutHint } from './shortcuts';

afterEach(() => vi.unstubAllGlobals());

const press = (keys: string) => ({
  code: 'KeyN',
  // Another layout types another character with the same key.
  key: 'т',
  metaKey: keys.includes('⌘'),
  ctrlKey: keys.includes('⌃'),
  shiftKey: keys.includes('⇧'),
  altKey: false,
});

test.each([
  ['darwin', '⌘', true],
  ['darwin', '⌃', false],
  ['darwin', '⌘⌃', false],
  ['win32', '⌃', true],
  ['win32', '⌘', false],
  ['win32', '⌃⇧', false],
])('on %s, %s with N: %s', (platform, keys, isMatch) => {
  vi.stubGlobal('window', { quenda: { platform } });
  expect(matchesShortcut(press(keys), 'KeyN')).toBe(isMatch);
});

test('tooltips name the keys of the system', () => {
  vi.stubGlobal('window', { quenda: { platform: 'darwin' } });
  expect(withShortcutHint('展开右侧面板', 'rightPanel')).toBe('展开右侧面板 (⌘J)');
  vi.stubGlobal('window', { quenda: { platform: 'win32' } });
  expect(withShortcutHint('展开右侧面板', 'rightPanel')).toBe('展开右侧面板 (Ctrl+J)');
});
