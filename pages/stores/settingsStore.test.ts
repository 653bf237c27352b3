import { beforeEach, expect, test, vi } from 'vitest';

/** The store reads page storage once, while its module loads. */
async function openWith(entries: Readonly<Record<string, string>>) {
  const stored = new Map(Object.entries(entries).map(([key, value]) => [`quenda:${key}`, value]));
  const localStorage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  };
  vi.stubGlobal('window', { localStorage });
  vi.resetModules();
  const { useSettingsStore } = await import('./settingsStore');
  const { bridge } = await import('../bridge/bridge');
  return { settings: useSettingsStore.getState, stored, bridge };
}

const model = (alias: string, isDefault = false) => ({ alias, isDefault });

beforeEach(() => vi.unstubAllGlobals());

test.each([
  ['leftSidebarWidth', '9999', 360],
  ['leftSidebarWidth', '100', 180],
  ['leftSidebarWidth', '0', 220],
  ['leftSidebarWidth', 'abc', 220],
  ['appearanceMode', 'Dark', 'system'],
  ['appearanceMode', 'dark', 'dark'],
  ['reduceMotion', 'true', true],
  ['projectSiteEnabled', 'no', true],
] as const)('%s stored as %j reads as %j', async (field, text, value) => {
  const { settings } = await openWith({ [field]: text });
  expect(settings()[field]).toBe(value);
});

test('a value out of range is stored as it holds', async () => {
  const { settings, stored } = await openWith({});
  settings().setEditorFontSize(30);
  settings().setEditorLineHeight(0.5);
  expect([stored.get('quenda:editorFontSize'), stored.get('quenda:editorLineHeight')]).toEqual([
    '22',
    '1',
  ]);
});

test('new models: what is still on offer stays chosen, the rest falls back', async () => {
  const catalog = {
    models: [model('a'), model('b', true)],
    writingModels: [model('w1')],
    imageModels: [],
  };
  const { settings, stored, bridge } = await openWith({
    chatModelCatalog: JSON.stringify(catalog),
    selectedModel: 'a',
    selectedWritingModel: 'w1',
  });
  expect([settings().selectedModel, settings().selectedWritingModel]).toEqual(['a', 'w1']);

  const answers = vi.spyOn(bridge, 'getAiChatModels');
  answers.mockResolvedValueOnce({ ...catalog, models: [] } as never);
  await settings().refreshChatModels();
  expect(settings().modelOptions).toHaveLength(2);

  stored.delete('quenda:selectedModel');
  answers.mockResolvedValueOnce({ ...catalog, writingModels: [model('w2')] } as never);
  await settings().refreshChatModels();
  expect([settings().selectedModel, settings().selectedWritingModel]).toEqual(['a', 'w2']);
  // It was missing from that one answer alone.
  answers.mockResolvedValueOnce(catalog as never);
  await settings().refreshChatModels();
  expect(settings().selectedWritingModel).toBe('w1');
});

test('resetting the look leaves the columns where they are', async () => {
  const { settings } = await openWith({ leftSidebarWidth: '300', accentColor: 'rose' });
  settings().resetSettings();
  expect([settings().leftSidebarWidth, settings().accentColor]).toEqual([300, 'orange']);
});
