import { beforeEach, describe, expect, test, vi } from 'vitest';
import type { DraftKind, KeptDraft } from '../../../shared/records/draft';
import type { ProjectFileChange } from '../../../shared/records/file';
import type { ConversationStoreAccess } from '../conversationState';

/** The project folder, with a moment's delay for each answer as the host has it. */
const disk = vi.hoisted(() => {
  let clock = 0;
  class Disk extends Map<string, string> {
    readonly times = new Map<string, string>();
    override set(path: string, text: string) {
      clock += 1;
      this.times.set(path, String(clock));
      return super.set(path, text);
    }
    /** A file keeps its time, wherever it goes. */
    move(from: string, to: string) {
      const [text = '', time = ''] = [this.get(from), this.times.get(from)];
      this.delete(from);
      this.set(to, text).times.set(to, time);
    }
  }
  return new Disk();
});
/** What the host keeps of the author's unsaved words. */
const kept = vi.hoisted(() => new Map<string, KeptDraft>());
vi.mock('../../bridge/bridge', () => {
  const moment = () => new Promise((resolve) => setImmediate(resolve));
  return {
    bridge: {
      async readFile(_projectId: string, path: string) {
        await moment();
        if (disk.has('silent')) throw new Error('磁盘没有回应。');
        const content = disk.get(path);
        if (content === undefined) throw new Error(`找不到文件，它可能已被移走或删除：${path}`);
        const lacksSaved = !disk.has('knowing agent');
        return { path, content, updatedAt: '', lacksSaved, writtenFrom: disk.get('read text') };
      },
      async revertFileChanges(_projectId: string, changes: readonly ProjectFileChange[]) {
        const asLeft = changes.filter(({ path, nextContent }) => disk.get(path) === nextContent);
        for (const { path } of asLeft) disk.delete(path);
        const changeIds = asLeft.map(({ id }) => id);
        return { reverted: asLeft.map(({ path }) => path), changeIds, skipped: [] };
      },
      async writeFile(_projectId: string, path: string, content: string, startedFrom?: string) {
        await moment();
        if (disk.has('full')) throw new Error('磁盘空间不足。');
        const isOthers = startedFrom !== undefined && (disk.get(path) ?? '') !== startedFrom;
        if (isOthers && disk.get(path) !== content) return false;
        disk.set(path, content);
        return true;
      },
      listFiles: async () =>
        [...disk].map(([path, text]) => ({
          path,
          size: Buffer.byteLength(text),
          updatedAt: disk.times.get(path),
        })),
      awaitFolderNews: async () => [{ stamp: '', entries: [...disk].map(([path]) => ({ path })) }],
      async readDrafts(_projectId: string, kind: DraftKind) {
        if (disk.has('silent')) throw new Error('磁盘没有回应。');
        await moment();
        return [...kept.values()].filter((draft) => draft.kind === kind);
      },
      async keepDraft(_projectId: string, draft: KeptDraft) {
        await moment();
        if (disk.has('full for all')) throw new Error('磁盘空间不足。');
        kept.set(`${draft.kind} ${draft.name}`, draft);
      },
      async forgetDraft(_projectId: string, kind: DraftKind, name: string) {
        await moment();
        kept.delete(`${kind} ${name}`);
      },
      analyticsTrack: async () => {},
    },
  };
});

const { bridge } = await import('../../bridge/bridge');
const { useWorkspaceStore } = await import('../workspaceStore');
const { followDisk, loadFromDisk, noticeGone, offerLeftWords, showDocument, whileAgentWorks } =
  await import('./openDocument');
const { flushEdits, keepOpenDrafts, saveDocument } = await import('./saveDocument');
const { fileActions } = await import('../fileActions');
const { fileChangeActions } = await import('../fileChangeActions');
const { forgetFiles, keepRefused } = await import('./keptDrafts');
const { followChanges } = await import('./followChanges');
const { followMoves, followRenames } = await import('./movedDocuments');
const { foundAt, lastSaved } = await import('./saveDraft');
const { reportsTyping } = await import('./typing');

const CHAPTER = '正文/第一章.md';
const workspace = () => useWorkspaceStore.getState();
const type = (text: string) => workspace().setDraftFileContent(text);
const open = async (path = CHAPTER) =>
  showDocument('雾渡', { path, content: disk.get(path) ?? '' });
/** The window is closed, and opened with the same project. */
const reload = () => {
  void keepOpenDrafts();
  useWorkspaceStore.setState({ ...useWorkspaceStore.getInitialState(), selectedProjectId: '雾渡' });
};
/** The files are listed anew, as whenever the tree has news. */
const look = async () => followRenames('雾渡', await bridge.listFiles('雾渡', '', false, true));
/** Two files change places in another program. */
const swap = async (one: string, other: string) => {
  disk.move(one, 'between.md');
  disk.move(other, one);
  disk.move('between.md', other);
  await look();
};
/** The author takes back what an answer has changed, and confirms that. */
async function takeBack(changes: readonly ProjectFileChange[]) {
  const store = { selectedProject: { id: '雾渡' }, showNotice() {}, refreshProjectData: quiet };
  const set = vi.fn<ConversationStoreAccess['set']>();
  const get = () => store as unknown as ReturnType<ConversationStoreAccess['get']>;
  await fileChangeActions({ get, set, writeState: set }).revertChangedFiles(changes);
  const dialog = set.mock.lastCall?.[0].dialogRequest;
  if (dialog?.kind === 'confirm') await dialog.onConfirm();
}
/** Lets everything come to its end: counted in turns, since clocks jump on a busy machine. */
async function quiet() {
  for (let turn = 0; turn < 50; turn += 1) await new Promise((resolve) => setImmediate(resolve));
}

beforeEach(async () => {
  workspace().setSelection(null, null);
  await quiet();
  disk.clear();
  kept.clear();
  disk.set(CHAPTER, '雾。').set('正文/第二章.md', '船。');
  workspace().setSelection('雾渡', null);
  workspace().addRightPanelFileTab();
  await open();
});

test('saves that overlap end with the newest text, and none takes the other for a stranger', async () => {
  type('雾起。');
  const first = saveDocument();
  type('雾起了。');
  const second = saveDocument();
  expect((await first).kind).toBe('saved');
  expect((await second).kind).toBe('saved');
  type('雾起了，船来。');
  expect((await saveDocument()).kind).toBe('saved');
  expect(disk.get(CHAPTER)).toBe('雾起了，船来。');
  expect(workspace().pendingDiskFilePath).toBe(null);
});

test('what was left is saved once, at whatever moment of it all else is saved', async () => {
  // Whoever writes the old text back between two saves would find it gone.
  const write = vi.spyOn(bridge, 'writeFile');
  for (let turns = 0; turns < 12; turns += 1) {
    type(`雾起${turns}。`);
    void open('正文/第二章.md');
    for (let turn = 0; turn < turns; turn += 1)
      await new Promise((resolve) => setImmediate(resolve));
    await flushEdits();
    await quiet();
    await open();
  }
  expect(write).toHaveBeenCalledTimes(12);
  write.mockRestore();
});

test('a chapter that is written on all day is known by the state in which it was opened', () => {
  const opened = { path: CHAPTER, content: '雾。' };
  let file = opened;
  for (let save = 0; save < 20_000; save += 1) file = foundAt(CHAPTER, file);
  expect(lastSaved(opened)).toBe(file);
});

test('the save by which a document becomes too long to be opened again says so, once', async () => {
  const { useToastStore } = await import('../toastStore');
  const warnings = () => useToastStore.getState().toasts.map(({ message }) => message);
  for (const [length, count] of [
    [349_000, 0],
    [350_000, 1],
    [351_000, 0],
  ] as const) {
    useToastStore.getState().clear();
    type('雾'.repeat(length));
    await saveDocument();
    expect(warnings().filter((text) => text.includes('超过了 1 MB'))).toHaveLength(count);
  }
});

test('what a full disk refuses is kept, and saved once there is room', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  disk.set('full', '');
  type('雾起。');
  await expect(saveDocument()).rejects.toThrow('磁盘空间不足');
  await keepOpenDrafts();
  expect([...kept.values()]).toMatchObject([{ name: CHAPTER, text: '雾起。' }]);
  disk.delete('full');
  vi.advanceTimersByTime(5000);
  vi.useRealTimers();
  await quiet();
  expect(disk.get(CHAPTER)).toBe('雾起。');
  expect(kept.size).toBe(0);
});

test('what a full disk neither saves nor keeps is there when the document is opened again', async () => {
  disk.set('full', '').set('full for all', '');
  type('雾起。');
  await open('正文/第二章.md');
  await quiet();
  await open();
  expect(workspace().draftFileContent).toBe('雾起。');

  type('雾起了。');
  await open('正文/第二章.md');
  await quiet();
  disk.delete('full for all');
  await keepRefused();
  expect([...kept.values()]).toMatchObject([{ name: CHAPTER, text: '雾起了。' }]);
});

test('what the author has given up does not come back by a full disk that refuses it late', async () => {
  disk.set('full for all', '');
  type('雾起。');
  await keepOpenDrafts();
  const loading = loadFromDisk('雾渡', CHAPTER);
  await keepRefused();
  await loading;
  await open('正文/第二章.md');
  await open();
  expect(workspace().draftFileContent).toBe('雾。');
});

describe('while the author types, the agent writes to the same file', () => {
  beforeEach(async () => {
    type('雾散。');
    disk.set(CHAPTER, '雾浓。');
    expect((await saveDocument()).kind).toBe('changed on disk');
  });

  test('the timed save leaves the agent’s text, marks it, and keeps the draft', () => {
    expect(disk.get(CHAPTER)).toBe('雾浓。');
    expect(workspace()).toMatchObject({ pendingDiskFilePath: CHAPTER, draftFileContent: '雾散。' });
  });

  test('the author may take the one or the other', async () => {
    await loadFromDisk('雾渡', CHAPTER);
    expect(workspace()).toMatchObject({ pendingDiskFilePath: null, draftFileContent: '雾浓。' });
    type('雾散。');
    disk.set(CHAPTER, '雾又浓。');
    await saveDocument({ overwrites: true });
    expect(disk.get(CHAPTER)).toBe('雾散。');
    expect(workspace().pendingDiskFilePath).toBe(null);
  });

  test('what an undo brings back from before the agent’s text is written over nothing, and asked about', async () => {
    const { selectedFile: before } = workspace();
    await loadFromDisk('雾渡', CHAPTER);
    const { selectedFile: loaded } = workspace();
    const bringBack = (text: string, file = before) =>
      workspace().setDraftFileContent(text, file ?? undefined);
    // Unsaved words, what was the file's own text before them, and what is typed after the undo.
    for (const text of ['雾散。', '雾。', '雾。船来。']) {
      bringBack(text);
      expect((await saveDocument()).kind).toBe('changed on disk');
      await followDisk();
      expect(workspace()).toMatchObject({ pendingDiskFilePath: CHAPTER, draftFileContent: text });
    }
    bringBack('雾。');
    await keepOpenDrafts();
    reload();
    await open();
    await followDisk();
    expect(workspace()).toMatchObject({ pendingDiskFilePath: CHAPTER, draftFileContent: '雾。' });
    expect(disk.get(CHAPTER)).toBe('雾浓。');

    bringBack('雾浓。', loaded);
    await saveDocument();
    expect(workspace().pendingDiskFilePath).toBe(null);
    bringBack('雾。');
    await saveDocument({ overwrites: true });
    bringBack('雾。天亮。');
    await saveDocument();
    expect(disk.get(CHAPTER)).toBe('雾。天亮。');
  });

  test('the author hears that the agent will not read the draft, until there is one text', async () => {
    const { useToastStore } = await import('../toastStore');
    const notices = () => useToastStore.getState().toasts.map(({ message }) => message);
    const notice = expect.stringContaining(`「${CHAPTER}」没有保存`);
    await flushEdits();
    expect(notices()).toEqual([notice]);
    useToastStore.getState().clear();
    workspace().closeRightPanelTab(workspace().activeRightPanelTabId ?? '');
    await quiet();
    // Who has closed the notice need not do so again for each document that they turn to.
    await flushEdits(true);
    expect(notices()).toEqual([]);
    await flushEdits();
    expect(notices()).toEqual([notice]);
    workspace().addRightPanelFileTab();
    await open();
    await loadFromDisk('雾渡', CHAPTER);
    expect(notices()).toEqual([]);
  });

  test('a draft that may not be saved comes back when its file is opened again', async () => {
    for (const leave of [
      () => open('正文/第二章.md'),
      () => workspace().setSelection('别的', null),
      () => workspace().closeRightPanelTab(workspace().activeRightPanelTabId ?? ''),
    ]) {
      await leave();
      await quiet();
      expect(disk.get(CHAPTER)).toBe('雾浓。');
      workspace().setSelection('雾渡', null);
      workspace().setRightPanelTab('files');
      await open();
      expect(workspace()).toMatchObject({
        pendingDiskFilePath: CHAPTER,
        draftFileContent: '雾散。',
      });
    }
    await loadFromDisk('雾渡', CHAPTER);
    expect(kept.size).toBe(0);
  });
});

test('what the agent wrote just before the window closed becomes one with what its author typed, unopened', async () => {
  type('雾起。');
  await saveDocument();
  type('雾起。船来了，');
  disk.set(CHAPTER, '雾起。\n\n天亮了。');
  reload();
  await quiet();
  await flushEdits();
  expect(disk.get(CHAPTER)).toBe('雾起。船来了，\n\n天亮了。');
  expect(kept.size).toBe(0);
});

describe('the window closes on an unsaved text', () => {
  beforeEach(() => {
    type('雾起。');
    reload();
  });

  test('which comes back, and does not come back once more after it was written on', async () => {
    await open();
    expect(workspace().draftFileContent).toBe('雾起。');
    type('雾起。船来。');
    await saveDocument();
    reload();
    await open();
    expect(workspace()).toMatchObject({
      pendingDiskFilePath: null,
      draftFileContent: '雾起。船来。',
    });
  });

  test('which is in the file before the agent reads it', async () => {
    await flushEdits();
    expect(disk.get(CHAPTER)).toBe('雾起。');
    expect(kept.size).toBe(0);
  });

  test('which is written anew where the file has been moved meanwhile', async () => {
    disk.delete(CHAPTER);
    await flushEdits();
    expect(disk.get(CHAPTER)).toBe('雾起。');
  });
});

test.each([
  ['another file', () => open('正文/第二章.md')],
  ['another project', () => workspace().setSelection('别的', null)],
  ['a folder', () => workspace().setFileDirectory('正文')],
  ['another conversation', () => workspace().setSelectedFile(null)],
])('what was just typed is saved when the author turns to %s', async (_what, turn) => {
  type('雾散。');
  await turn();
  await quiet();
  expect([...disk]).toEqual([
    [CHAPTER, '雾散。'],
    ['正文/第二章.md', '船。'],
  ]);
});

test('one file in two tabs: the older tab takes the newer text before it is typed into', async () => {
  const older = workspace().activeRightPanelTabId ?? '';
  workspace().addRightPanelFileTab();
  await open();
  type('雾散。');
  await flushEdits();
  workspace().setActiveRightPanelTab(older);
  await followDisk();
  expect(workspace().draftFileContent).toBe('雾散。');
  type('雾散。天亮。');
  await flushEdits();
  expect(disk.get(CHAPTER)).toBe('雾散。天亮。');
});

test('one file in two tabs: closing the one saves no older text over what is typed into the other', async () => {
  workspace().addRightPanelFileTab();
  await open();
  type('雾散。');
  workspace().closeRightPanelTab(workspace().activeRightPanelTabId ?? '');
  workspace().setRightPanelTab('files');
  type('雾散。天亮。');
  await saveDocument();
  await quiet();
  expect(disk.get(CHAPTER)).toBe('雾散。天亮。');
});

test('what was left while an older text of it was saved is kept where the disk is full by then', async () => {
  type('雾散。');
  await keepOpenDrafts();
  const saving = flushEdits();
  type('雾散。天亮。');
  workspace().setSelection('别的', null);
  while (disk.get(CHAPTER) !== '雾散。') await new Promise((resolve) => setImmediate(resolve));
  disk.set('full', '');
  await saving;
  await quiet();
  expect(kept.get(`document ${CHAPTER}`)?.text).toBe('雾散。天亮。');
});

test('one file in two tabs: what is saved from the one is saved for the other', async () => {
  workspace().addRightPanelFileTab();
  await open();
  type('雾散。');
  workspace().closeRightPanelTab(workspace().activeRightPanelTabId ?? '');
  await quiet();
  disk.set(CHAPTER, '雾浓。');
  await followDisk();
  expect(workspace()).toMatchObject({ pendingDiskFilePath: null, draftFileContent: '雾浓。' });
});

describe('the agent writes a chapter anew that the author is working on', () => {
  const write = (text: string) =>
    whileAgentWorks('雾渡', async () => {
      type('雾。\n船来了。');
      await saveDocument();
      disk.set(CHAPTER, text);
    });

  test('what the author saved meanwhile is offered back, also to whoever has turned away', async () => {
    await write('雾浓。');
    expect(workspace()).toMatchObject({
      pendingDiskFilePath: CHAPTER,
      draftFileContent: '雾。\n船来了。',
    });
    await flushEdits();
    workspace().closeRightPanelTab(workspace().activeRightPanelTabId ?? '');
    await quiet();
    expect(disk.get(CHAPTER)).toBe('雾浓。');
    workspace().setRightPanelTab('files');
    await open();
    expect(workspace().draftFileContent).toBe('雾。\n船来了。');
  });

  test('what the author deleted meanwhile does not come back', async () => {
    disk.set(CHAPTER, '雾从河心起来。\n船来了。\n灯灭了。');
    await loadFromDisk('雾渡', CHAPTER);
    await whileAgentWorks('雾渡', async () => {
      type('雾从河心起来。\n灯灭了。');
      await saveDocument();
      disk.set(CHAPTER, '雾浓。\n船来了。\n灯灭了。');
    });
    await saveDocument();
    expect(disk.get(CHAPTER)).toBe('雾浓。\n灯灭了。');
    expect(workspace().pendingDiskFilePath).toBe(null);
  });

  test('who writes on below is asked about those words also once the agent has ended, or another chapter was open', async () => {
    const [saved, later] = ['船来了。\n灯。', '船来了。\n灯。\n钟响。'];
    const turnAway = async () => {
      await open('正文/第二章.md');
      await quiet();
    };
    for (const [meanwhile, afterwards] of [
      [quiet, quiet],
      [turnAway, open],
      [() => turnAway().then(() => open()), quiet],
    ]) {
      disk.set(CHAPTER, '雾从河心起来。\n灯。');
      await loadFromDisk('雾渡', CHAPTER);
      await whileAgentWorks('雾渡', async () => {
        type(saved);
        await saveDocument();
        disk.set(CHAPTER, '天亮了。\n灯。');
        await followDisk();
        type(later);
        await meanwhile?.();
      });
      await afterwards?.();
      await followDisk();
      expect(workspace()).toMatchObject({ pendingDiskFilePath: CHAPTER, draftFileContent: later });
    }
  });

  test('a word that is half typed when the agent ends stays in the page, and both texts join once it is there', async () => {
    let stop = () => {};
    await whileAgentWorks('雾渡', async () => {
      type('雾。\n船来了。');
      await saveDocument();
      disk.set(CHAPTER, '天亮。\n雾。');
      stop = reportsTyping(() => true);
    });
    stop();
    expect(workspace()).toMatchObject({
      pendingDiskFilePath: null,
      draftFileContent: '雾。\n船来了。',
    });
    await followDisk();
    expect(workspace().draftFileContent).toBe('天亮。\n雾。\n船来了。');
  });

  test('who goes on in a sentence that it has read half written finds that once', async () => {
    disk.set('read text', '雾。\n他推开门，');
    await whileAgentWorks('雾渡', async () => {
      for (const text of ['雾。\n他推开门，', '雾。\n他推开门，走了。']) {
        type(text);
        await saveDocument();
      }
      disk.set(CHAPTER, '雾散。\n他推开门，');
    });
    expect(workspace().draftFileContent).toBe('雾散。\n他推开门，走了。');
  });

  test('whoever takes that back has their words in the file, and no draft that hides what comes next', async () => {
    await write('雾浓。');
    disk.set(CHAPTER, '雾。\n船来了。');
    await followDisk();
    await keepOpenDrafts();
    disk.set(CHAPTER, '雾散。');
    await followDisk();
    await open();
    expect(workspace()).toMatchObject({ pendingDiskFilePath: null, draftFileContent: '雾散。' });
  });

  test('whose typing errors it has corrected sees the corrected text', async () => {
    type('雾。\n他己经走了，在也没有回头。');
    const corrected = '雾浓。\n他已经走了，再也没有回头。';
    const words = workspace().draftFileContent;
    disk.set('knowing agent', '');
    await whileAgentWorks('雾渡', async () => {
      await saveDocument();
      disk.set(CHAPTER, corrected);
    });
    await followDisk();
    expect(workspace()).toMatchObject({ pendingDiskFilePath: null, draftFileContent: corrected });
    disk.delete('knowing agent');
    // What was typed last, or corrected by its author, and left out unread is there again, beside all that has come.
    const typed = `${words}她笑了。`;
    const later = ['他', '天亮以前，他'] as const;
    for (const [begun, own, now, both] of [
      ['雾。', typed, words, typed],
      [words, typed, words.replace(...later), typed.replace(...later)],
      [words, corrected, words, corrected],
    ] as const) {
      disk.set(CHAPTER, begun);
      await loadFromDisk('雾渡', CHAPTER);
      await whileAgentWorks('雾渡', async () => {
        type(own);
        await saveDocument();
        disk.set(CHAPTER, now);
      });
      expect(workspace()).toMatchObject({ pendingDiskFilePath: null, draftFileContent: both });
      await saveDocument();
      expect(disk.get(CHAPTER)).toBe(both);
    }
  });

  test('whose hero it has given a shorter name sees the new name', async () => {
    disk.set('knowing agent', '');
    await whileAgentWorks('雾渡', async () => {
      type('雾。\n陆沉舟没有回头。');
      await saveDocument();
      disk.set(CHAPTER, '雾。\n陆渊没有回头。');
    });
    await followDisk();
    expect(workspace()).toMatchObject({
      pendingDiskFilePath: null,
      draftFileContent: '雾。\n陆渊没有回头。',
    });
  });

  test('what the agent writes twice is not taken for words that it has written over', async () => {
    disk.set(CHAPTER, '雾。\n船来了。');
    await followDisk();
    await whileAgentWorks('雾渡', async () => {
      for (const [own, agents] of [
        ['雾。\n船来了。\n灯。', '雾。\n船慢慢地来了。\n灯。'],
        ['雾。\n船慢慢地来了。\n灯灭。', '雾。\n船到了。\n灯灭。'],
      ] as const) {
        type(own);
        await saveDocument();
        disk.set(CHAPTER, agents);
        await followDisk();
        expect(workspace()).toMatchObject({ pendingDiskFilePath: null, draftFileContent: agents });
      }
    });
  });

  test('who comes back to it before the agent has ended finds their own words', async () => {
    await whileAgentWorks('雾渡', async () => {
      type('雾。\n船来了。');
      await open('正文/第二章.md');
      await quiet();
      disk.set(CHAPTER, '雾浓。');
      await open();
      expect(workspace()).toMatchObject({
        pendingDiskFilePath: CHAPTER,
        draftFileContent: '雾。\n船来了。',
      });
    });
  });

  test('who takes the agent’s text at whatever moment of its end has taken it', async () => {
    for (let turns = 0; turns < 20; turns += 1) {
      disk.set(CHAPTER, '雾。');
      await loadFromDisk('雾渡', CHAPTER);
      const over = write('雾浓。');
      for (let turn = 0; turn < turns; turn += 1) await new Promise(setImmediate);
      const isWritten = disk.get(CHAPTER) === '雾浓。';
      if (isWritten) await loadFromDisk('雾渡', CHAPTER);
      await over;
      if (isWritten) expect([turns, workspace().draftFileContent]).toEqual([turns, '雾浓。']);
    }
  });

  test('a disk that does not answer is no chapter without words', async () => {
    await whileAgentWorks('雾渡', async () => {
      type('雾。\n船来了。');
      await saveDocument();
      disk.set('silent', '');
    });
    expect(workspace()).toMatchObject({
      pendingDiskFilePath: null,
      selectedFile: { path: CHAPTER },
    });
    expect([...kept.keys()]).toEqual([`saved ${CHAPTER}`]);
    disk.delete('silent');
    disk.set(CHAPTER, '雾浓。');
    await offerLeftWords('雾渡');
    await quiet();
    expect(workspace().draftFileContent).toBe('雾。\n船来了。');
    expect([...kept.keys()]).toEqual([`document ${CHAPTER}`]);
  });

  test('newer words that wait for the same chapter are not replaced by older ones', async () => {
    await whileAgentWorks('雾渡', async () => {
      type('雾。\n船来了。');
      await saveDocument();
      disk.set(CHAPTER, '雾浓。');
      type('雾。\n船来了。\n又走了。');
      workspace().closeRightPanelTab(workspace().activeRightPanelTabId ?? '');
      await quiet();
    });
    expect(kept.get(`document ${CHAPTER}`)?.text).toBe('雾。\n船来了。\n又走了。');
  });

  test('a chapter that the author deletes meanwhile does not come back', async () => {
    await whileAgentWorks('雾渡', async () => {
      type('雾。\n船来了。');
      await saveDocument();
      disk.delete(CHAPTER);
      workspace().closeFiles(() => true);
      forgetFiles('雾渡', () => true);
    });
    await flushEdits();
    expect(disk.has(CHAPTER)).toBe(false);
  });

  test('a text that holds the author’s words is simply shown', async () => {
    await write('雾浓。\n船来了。');
    await followDisk();
    expect(workspace()).toMatchObject({
      pendingDiskFilePath: null,
      draftFileContent: '雾浓。\n船来了。',
    });
  });
});

test.each([
  {
    where: 'other paragraphs',
    before: '雾浓。\n\n船。\n\n灯。',
    own: '雾浓。\n\n船。\n\n灯灭。',
    others: '雾散。\n\n天亮。\n\n船。\n\n灯。',
    both: '雾散。\n\n天亮。\n\n船。\n\n灯灭。',
  },
  {
    where: 'front of the same paragraph',
    before: '雾浓。\n\n船靠岸了。',
    own: '雾浓。\n\n船靠岸了。灯灭。',
    others: '雾浓。\n\n天亮。\n\n船靠岸了。',
    both: '雾浓。\n\n天亮。\n\n船靠岸了。灯灭。',
  },
  {
    where: 'other sentences of a paragraph',
    before: '林川没有接话。江城在下雨，雾很浓。\n林川走了。',
    own: '林川没有接话。江城在下雨，雾很浓。他听见钟声\n林川走了。',
    others: '陆渊没有接话。澜港在下雨，雾很浓。\n陆渊走了。',
    both: '陆渊没有接话。澜港在下雨，雾很浓。他听见钟声\n陆渊走了。',
  },
  {
    where: 'new paragraphs at the same end',
    before: '雾从河心起来。\n',
    own: '雾从河心起来。\n\n他听\n',
    others: '雾从河心起来。\n\n船靠岸了。\n\n他听见钟声。\n',
    both: '雾从河心起来。\n\n他听\n\n船靠岸了。\n\n他听见钟声。\n',
  },
  {
    where: 'new paragraphs between the same two',
    before: '雾浓。\n\n灯。',
    own: '雾浓。\n\n船来了。\n\n灯。',
    others: '雾浓。\n\n天亮。\n\n灯。',
    both: '雾浓。\n\n船来了。\n\n天亮。\n\n灯。',
  },
  {
    where: 'the paragraph above, with a new one that both have,',
    before: '雾浓。\n\n灯。\n\n钟。',
    own: '雾浓。\n\n灯。\n\n钟。\n\n船来了。',
    others: '雾浓。\n\n灯。\n\n鼓。\n\n船来了。',
    both: '雾浓。\n\n灯。\n\n鼓。\n\n船来了。',
  },
  {
    where: 'the sentence before, with a new paragraph below,',
    before: '雾浓。\n\n船靠岸了。灯灭。',
    own: '雾浓。\n\n船靠岸了。灯灭。他听见钟声。',
    others: '雾浓。\n\n船靠岸了。没有人下来。\n\n天亮。',
    both: '雾浓。\n\n船靠岸了。没有人下来。他听见钟声。\n\n天亮。',
  },
  {
    where: 'a new paragraph below the sentence that is deleted',
    before: '雾浓。\n\n船。灯。',
    own: '雾浓。\n\n船。',
    others: '雾浓。\n\n船。灯。\n\n天亮。',
    both: '雾浓。\n\n船。\n\n天亮。',
  },
  {
    where: 'a paragraph that the other has as well, in the place of the last one',
    before: '雾浓。\n\n灯。',
    own: '雾浓。\n\n船来了。\n\n灯。',
    others: '雾浓。\n\n船来了。',
    both: '雾浓。\n\n船来了。',
  },
  {
    where: 'a sentence that the agent has read half written',
    before: '雾从河心起来。\n',
    own: '雾从河心起来。\n\n他听见钟声。\n',
    others: '雾从江心起来。\n\n他听见\n',
    both: '雾从江心起来。\n\n他听见钟声。\n',
  },
  {
    where: 'the paragraph beside',
    before: '雾从河心起来。\n\n船靠岸了。灯灭。',
    own: '雾从河心起来。\n\n船靠岸了。灯灭。他听见钟声。\n\n谁也没有动，',
    others: '雾从河心起来。\n\n天亮。林川走了。',
    both: '雾从河心起来。\n\n天亮。林川走了。他听见钟声。\n\n谁也没有动，',
  },
  {
    where: 'a line of speech',
    before: '雾从河心起来。\n\n“走吧。”',
    own: '雾从河心起来。\n\n“走吧。”他说。\n\n“等等我。”',
    others: '雾从河心起来。\n\n他点点头。',
    both: '雾从河心起来。\n\n他点点头。他说。\n\n“等等我。”',
  },
  {
    where: 'a sentence below an empty line',
    before: '钟声停了。\n\n林川推开门。',
    own: '钟声停了。船来了。\n\n\n林川推开门。',
    others: '钟停了。\n\n陆渊推开门。',
    both: '钟停了。船来了。\n\n陆渊推开门。',
  },
  {
    where: 'paragraphs that one of them divides',
    before: '林川没有接话。他转身看着那条船。\n\n雾浓。船夫接过信，没有拆。',
    own: '林川没有接话。\n\n他转身看着那条船。\n\n雾浓。船夫接过信，拆了。',
    others: '林川没有接话。林川转身望着那条船。\n\n雾浓。\n\n船夫接过信，没有拆。',
    both: '林川没有接话。\n\n林川转身望着那条船。\n\n雾浓。\n\n船夫接过信，拆了。',
  },
  {
    where: 'the sentence behind, as the only one of its paragraph,',
    before: '雾浓。\n\n船靠岸了。\n\n天亮。',
    own: '雾浓。\n\n【钟响。】船靠岸了。\n\n天亮。',
    others: '雾浓。\n\n【灯灭。】\n\n天亮。',
    both: '雾浓。\n\n【钟响。】【灯灭。】\n\n天亮。',
  },
  {
    where: 'a sentence that is divided',
    before: '林川没有接话。他把烟按灭，转身看着那条船。',
    own: '林川没有接话。他把烟按灭，\n\n转身看着那条船。',
    others: '林川没接话。他把烟按灭，转身望着那条船。',
    both: '林川没接话。他把烟按灭，\n\n转身望着那条船。',
  },
  {
    where: 'the sentence that was saved half written',
    before: '钟声停了。林川推开门，',
    own: '钟声停了。林川推开门，走进院子。',
    others: '钟声停了。陆渊推开门，',
    both: '钟声停了。陆渊推开门，走进院子。',
  },
  {
    where: 'a line that holds some of the same words',
    before: '雾浓。\n灯。\n钟。',
    own: '雾浓。船来。天亮。\n灯。\n钟。',
    others: '雾浓。船来。\n灯。\n钟响。',
    both: '雾浓。船来。天亮。\n灯。\n钟响。',
  },
  {
    where: 'the same way',
    before: '雾浓。',
    own: '天亮。船来了。',
    others: '天亮。船来了。',
    both: '天亮。船来了。',
  },
  {
    where: 'a text from Windows, of which it breaks all lines in another way,',
    before: '雾浓。\r\n\r\n灯。',
    own: '雾浓。\r\n\r\n船来了。\r\n\r\n灯。',
    others: '雾浓。\n\n灯灭。',
    both: '雾浓。\n\n船来了。\n\n灯灭。',
  },
  {
    where: 'other words of a sentence',
    before: '雾浓。\n\n老崔没有下船。\n\n灯。',
    own: '雾浓。\n\n老崔没有动。\n\n灯。',
    others: '雾浓。\n\n崔老大没有下船。\n\n灯。',
    both: '雾浓。\n\n崔老大没有动。\n\n灯。',
  },
  {
    where: 'a paragraph that the first has moved',
    before: '雾浓。\n\n老崔看着对岸，没有下船。\n\n灯。',
    own: '雾浓。\n\n灯。\n\n老崔看着对岸，没有下船。',
    others: '雾浓。\n\n崔老大看着对岸，没有下船。\n\n灯。',
    both: '雾浓。\n\n灯。\n\n崔老大看着对岸，没有下船。',
  },
  {
    where: 'the sentences before, of which it makes more,',
    before: '雾浓。\n\n船靠了岸。\n\n灯。',
    own: '雾浓。\n\n船靠了岸。她笑了。\n\n灯。',
    others: '雾浓。\n\n船慢慢靠岸。桨收起来了。\n\n灯。',
    both: '雾浓。\n\n船慢慢靠岸。桨收起来了。她笑了。\n\n灯。',
  },
  {
    where: 'the sentences before, of which it makes fewer,',
    before: '雾浓。\n\n船靠了岸。桨收起来了。\n\n灯。',
    own: '雾浓。\n\n船靠了岸。桨收起来了。她笑了。\n\n灯。',
    others: '雾浓。\n\n船慢慢靠岸。\n\n灯。',
    both: '雾浓。\n\n船慢慢靠岸。她笑了。\n\n灯。',
  },
  {
    where: 'the same place, each with a sentence,',
    before: '雾浓。\n\n船靠了岸。\n\n灯。',
    own: '雾浓。\n\n船靠了岸。她笑了。\n\n灯。',
    others: '雾浓。\n\n船靠了岸。桨收起来了。\n\n灯。',
    both: '雾浓。\n\n船靠了岸。她笑了。桨收起来了。\n\n灯。',
  },
  {
    where: 'another place, with the same short line,',
    before: '雾浓。\n\n船靠了岸。\n\n桨收起来了。\n\n灯。',
    own: '雾浓。\n\n“嗯。”她说。\n\n船靠了岸。\n\n桨收起来了。\n\n灯。',
    others: '雾浓。\n\n船靠了岸。\n\n桨收起来了。\n\n灯。\n\n“嗯。”他没有动。',
    both: '雾浓。\n\n“嗯。”她说。\n\n船靠了岸。\n\n桨收起来了。\n\n灯。\n\n“嗯。”他没有动。',
  },
  {
    where: 'the next row of a table',
    before: '| 渡口 | 退修 |\n| 末班车 | 未写 |\n| 借伞 | 已付 |',
    own: '| 渡口 | 退修 |\n| 末班车 | 写完 |\n| 借伞 | 已付 |',
    others: '| 雾渡 | 退修 |\n| 末班车 | 未写 |\n| 还伞 | 已付 |',
    both: '| 雾渡 | 退修 |\n| 末班车 | 写完 |\n| 还伞 | 已付 |',
  },
])(
  'what the author types and what another writer changes in $where stand in one text',
  async (it) => {
    disk.set(CHAPTER, it.before);
    await followDisk();
    type(it.own);
    disk.set(CHAPTER, it.others);
    await followDisk();
    expect(workspace().pendingDiskFilePath).toBe(null);
    await saveDocument();
    expect(disk.get(CHAPTER)).toBe(it.both);
  },
);

const fog = '雾从河心慢慢地起来。';
test.each([
  [
    'what two add to one sentence, of which one knew the other’s,',
    `${fog}船。钟响。\n灯。\n钟。`,
    `${fog}桥。船。\n灯。\n钟。`,
  ],
  ['what two move elsewhere', `灯。\n${fog}\n钟。`, `灯。\n钟。\n${fog}`],
  ['what one adds to a paragraph that the other deletes', `${fog}船来。\n灯。\n钟。`, '灯。\n钟。'],
  [
    'a chapter that takes the place of the open one',
    `${fog}\n灯。\n钟。\n船。`,
    '火。\n锣。\n鼓。',
  ],
])('%s is for the author to settle', async (_what, own, others) => {
  disk.set(CHAPTER, `${fog}\n灯。\n钟。`);
  await followDisk();
  type(own);
  disk.set(CHAPTER, others);
  await followDisk();
  expect(workspace().pendingDiskFilePath).toBe(CHAPTER);
});

test('who saves twice by key saves over nothing that others have just written in other lines', async () => {
  disk.set(CHAPTER, '雾从河心起来。\n灯。');
  await followDisk();
  type('雾从河心起来。船来。\n灯。');
  disk.set(CHAPTER, '雾从河心起来。\n灯灭。');
  const store = { selectedProject: { id: '雾渡' } };
  const get = () => store as ReturnType<ConversationStoreAccess['get']>;
  const { saveSelectedFile } = fileActions({ get, set: vi.fn(), writeState: vi.fn() });
  for (const _ of '12') await saveSelectedFile();
  expect(disk.get(CHAPTER)).toBe('雾从河心起来。船来。\n灯灭。');
});

test('what is just being saved half written is no sentence of others', async () => {
  let answer = () => {};
  const answered = new Promise<void>((resolve) => {
    answer = resolve;
  });
  vi.spyOn(bridge, 'writeFile').mockImplementationOnce(async (_projectId, path, content) => {
    disk.set(path, `${content}\n\n船来。`);
    await answered;
    return true;
  });
  type('雾。\n\n他听');
  const saving = saveDocument();
  type('雾。\n\n他听见钟声。');
  const following = followDisk();
  await quiet();
  answer();
  await Promise.all([saving, following]);
  expect(workspace().draftFileContent).toBe('雾。\n\n他听见钟声。\n\n船来。');
});

test('another writer’s text does not break into a word that is half typed', async () => {
  const stop = reportsTyping(() => true);
  disk.set(CHAPTER, '雾浓。');
  await followDisk();
  stop();
  expect(workspace()).toMatchObject({ pendingDiskFilePath: null, draftFileContent: '雾。' });
  await followDisk();
  expect(workspace()).toMatchObject({ pendingDiskFilePath: null, draftFileContent: '雾浓。' });
});

test('a document that could only be read is there for writing once another program has saved it in UTF-8', async () => {
  await showDocument('雾渡', { path: CHAPTER, content: '雾。', isReadOnly: true });
  await followDisk();
  type('雾散。');
  expect((await saveDocument()).kind).toBe('saved');
});

test('a chapter that is gone goes back to its place when its author asks, and only then', async () => {
  disk.delete(CHAPTER);
  await noticeGone();
  expect(workspace().pendingDiskFilePath).toBe(CHAPTER);
  await flushEdits();
  expect(disk.has(CHAPTER)).toBe(false);
  await saveDocument({ overwrites: true });
  expect([disk.get(CHAPTER), workspace().pendingDiskFilePath]).toEqual(['雾。', null]);
});

test('a chapter that an agent deletes is closed at its end, unless its author writes in it', async () => {
  await open('正文/第二章.md');
  workspace().addRightPanelFileTab();
  await open();
  await whileAgentWorks('雾渡', async () => {
    disk.delete('正文/第二章.md');
    disk.delete(CHAPTER);
    await noticeGone();
    expect(workspace().pendingDiskFilePath).toBe(null);
    type('雾散。');
    await noticeGone();
    expect(workspace().pendingDiskFilePath).toBe(null);
  });
  await followChanges('雾渡', ['正文/第二章.md', CHAPTER]).catch(() => {});
  await noticeGone();
  expect(workspace().pendingDiskFilePath).toBe(CHAPTER);
  const files = workspace().rightPanelTabs.filter((tab) => tab.kind === 'files');
  expect(files.map(({ selectedFile }) => selectedFile?.path)).toEqual([undefined, CHAPTER]);
  type('雾。');
  await followChanges('雾渡', [CHAPTER]);
  expect(workspace().selectedFile).toBe(null);
});

test('a deleted file leaves every tab and is not written again', async () => {
  type('雾散。');
  disk.delete(CHAPTER);
  workspace().closeFiles((path) => path === CHAPTER);
  workspace().setSelection('别的', null);
  await quiet();
  expect(disk.has(CHAPTER)).toBe(false);
});

test.each([
  ['is closed', '雾。', undefined],
  ['stays with what its author has just typed into it', '雾散。', CHAPTER],
])('a chapter whose creation is taken back %s', async (_what, typed, opened) => {
  type(typed);
  await takeBack([
    { id: '1', action: 'create', path: CHAPTER, nextContent: '雾。', status: 'applied' },
  ]);
  expect(workspace().selectedFile?.path).toBe(opened);
  expect(disk.get(CHAPTER)).toBe(opened && typed);
});

test('what is taken back below an answer is no step of its author’s in the open chapter', async () => {
  const change = { id: '1', action: 'modify', path: CHAPTER, status: 'applied' } as const;
  vi.spyOn(bridge, 'revertFileChanges').mockImplementationOnce(async () => {
    disk.set(CHAPTER, '雾浓。');
    return { reverted: [CHAPTER], changeIds: ['1'], skipped: [] };
  });
  await takeBack([change]);
  expect(workspace()).toMatchObject({
    selectedFile: { isJoined: true },
    draftFileContent: '雾浓。',
  });
});

test('a chapter that the agent moves takes along what is being written in it', async () => {
  const [text, to] = ['雾。', '卷一/第一章 雾.md'];
  type('雾散。');
  await keepOpenDrafts();
  disk.delete(CHAPTER);
  disk.set(to, text);
  await followMoves('雾渡', [
    { action: 'create', path: '别的.md', nextContent: '别的。' },
    { action: 'create', path: to, nextContent: text },
    { action: 'delete', path: CHAPTER },
  ]);
  expect((await saveDocument()).kind).toBe('saved');
  type('雾散了。');
  workspace().setSelection('别的', null);
  await quiet();
  expect([disk.get(to), disk.has(CHAPTER), kept.size]).toEqual(['雾散了。', false, 0]);
});

test('what an undo brought back before the window was closed waits on, also where its chapter is moved', async () => {
  const [text, to] = ['雾从河心慢慢地起来，船靠岸了。', '卷一/第一章.md'];
  const now = `${text}灯灭了。`;
  await open('正文/第二章.md');
  await quiet();
  kept.set(`document ${CHAPTER}`, { kind: 'document', name: CHAPTER, startedFrom: text, text });
  disk.set(CHAPTER, now);
  await flushEdits();
  expect(kept.size).toBe(1);
  disk.delete(CHAPTER);
  disk.set(to, now);
  await followMoves('雾渡', [
    { action: 'create', path: to, nextContent: now },
    { action: 'delete', path: CHAPTER, previousContent: now },
  ]);
  expect(kept.get(`document ${to}`)?.text).toBe(text);
});

test('where the agent numbers chapters anew, with their titles, unsaved words stay in their own', async () => {
  const [fog, ship] = ['雾从河心慢慢地起来。', '船靠岸了，没有人下来。'];
  const next = '正文/第二章.md';
  disk.set(CHAPTER, `# 第一章\n${fog}`).set(next, `# 第二章\n${ship}`);
  await open(next);
  type(`# 第二章\n${ship}灯灭了。`);
  const changes = [
    { action: 'create', path: '正文/第三章.md', nextContent: `# 第三章\n${ship}` },
    {
      action: 'modify',
      path: next,
      previousContent: `# 第二章\n${ship}`,
      nextContent: `# 第二章\n${fog}`,
    },
    { action: 'delete', path: CHAPTER, previousContent: `# 第一章\n${fog}` },
  ] as const;
  await whileAgentWorks('雾渡', async () => {
    disk.set(next, changes[1].nextContent);
    // Before it is known where the own chapter went, no save may hit the one that took its place.
    await expect(saveDocument({ overwrites: true })).rejects.toThrow('等写作助手做完再保存');
    expect(disk.get(next)).toBe(changes[1].nextContent);
    await followMoves('雾渡', changes);
  });
  expect(workspace()).toMatchObject({
    selectedFile: { path: '正文/第三章.md' },
    draftFileContent: `# 第二章\n${ship}灯灭了。`,
  });
});

test('where a new chapter takes the number of the open one, unsaved words go on with their own, not with a copy', async () => {
  const [ship, fire] = ['船靠岸了，没有人下来。', '火从盐仓的北角烧起来，谁也没有喊。'];
  const [before, next] = [`# 第一章\n\n${ship}`, '正文/第二章.md'];
  disk.set(CHAPTER, before);
  await open();
  type(`${before}灯灭了。`);
  const copied = { action: 'create', path: '备份/第一章.md', nextContent: before } as const;
  const anew = {
    action: 'modify',
    path: CHAPTER,
    // Its author has written on since it was copied.
    previousContent: `${before}钟响了。`,
    nextContent: '# 第一章\n\n桥是昨天夜里断的。',
  } as const;
  await followMoves('雾渡', [copied, anew]);
  expect(workspace().selectedFile?.path).toBe(CHAPTER);
  await followMoves('雾渡', [
    copied,
    anew,
    {
      action: 'modify',
      path: next,
      previousContent: `# 第二章\n\n${fire}`,
      nextContent: `# 第二章\n\n${ship}`,
    },
    { action: 'create', path: '正文/第三章.md', nextContent: `# 第三章\n\n${fire}` },
  ]);
  expect(workspace().selectedFile?.path).toBe(next);

  // What is in the file by then is no draft any more, and does not come back as one.
  disk.set(next, `# 第二章\n\n${ship}灯灭了。`);
  await followDisk();
  expect(workspace()).toMatchObject({
    pendingDiskFilePath: null,
    draftFileContent: disk.get(next),
  });
  expect(kept.size).toBe(0);
});

test.each([
  ['while they are typed', false],
  ['once they are saved', true],
])(
  'words at the end of a chapter that is divided go along with its second half %s',
  async (_, isSaved) => {
    const above = '雾从河心慢慢地起来，把码头的石阶一级一级地吞下去。老人在灯下数着铜钱。';
    const below = '火从盐仓的北角烧起来，谁也没有喊。';
    const all = `# 第一章\n${above}\n${below}`;
    const half = '正文/第一章下.md';
    disk.set(CHAPTER, all);
    await loadFromDisk('雾渡', CHAPTER);
    await whileAgentWorks('雾渡', async () => {
      type(`${all}他把钥匙扔进了江里。`);
      if (isSaved) await saveDocument();
      const [previousContent = '', key] = [
        disk.get(CHAPTER),
        isSaved ? '他把钥匙扔进了江里。' : '',
      ];
      const changes = [
        { action: 'modify', path: CHAPTER, previousContent, nextContent: `# 第一章\n${above}` },
        { action: 'create', path: half, nextContent: `# 来客\n${below}${key}` },
      ] as const;
      for (const { path, nextContent } of changes) disk.set(path, nextContent);
      await followDisk();
      await followMoves('雾渡', changes);
    });
    await saveDocument();
    await quiet();
    expect(workspace()).toMatchObject({ pendingDiskFilePath: null, selectedFile: { path: half } });
    expect([disk.get(CHAPTER), disk.get(half), kept.size]).toEqual([
      `# 第一章\n${above}`,
      `# 来客\n${below}他把钥匙扔进了江里。`,
      0,
    ]);
  },
);

test('who has written in both halves of a chapter before it is divided finds each in its file, unasked', async () => {
  const half = '正文/第一章下.md';
  const [above, below] = ['# 第一章\n雾从河心慢慢地起来。', '火从盐仓的北角烧起来。'];
  disk.set(CHAPTER, `${above}\n${below}`);
  await loadFromDisk('雾渡', CHAPTER);
  await whileAgentWorks('雾渡', async () => {
    const previousContent = `${above}船来了。\n${below}没有人喊。`;
    type(previousContent);
    await saveDocument();
    const changes = [
      { action: 'create', path: half, nextContent: `# 第一章下\n${below}没有人喊。` },
      { action: 'modify', path: CHAPTER, previousContent, nextContent: `${above}船来了。` },
    ] as const;
    for (const { path, nextContent } of changes) disk.set(path, nextContent);
    await followDisk();
    await followMoves('雾渡', changes);
  });
  expect(workspace()).toMatchObject({
    pendingDiskFilePath: null,
    selectedFile: { path: CHAPTER },
    draftFileContent: disk.get(CHAPTER),
  });
});

test.each([
  ['unsaved', false],
  ['saved', true],
])(
  'words that are %s in the smaller half of a divided chapter stay there, unasked',
  async (_, isSaved) => {
    const half = '正文/第一章下.md';
    const [above, below] = [
      '# 第一章\n雾从河心慢慢地起来。',
      '火从盐仓的北角烧起来，谁也没有喊。老人在灯下数着铜钱，数了三遍。',
    ];
    const [before, typed] = [`${above}\n${below}`, `${above}船来了。\n${below}`];
    disk.set(CHAPTER, before);
    await loadFromDisk('雾渡', CHAPTER);
    await whileAgentWorks('雾渡', async () => {
      type(typed);
      if (isSaved) await saveDocument();
      const changes = [
        { action: 'create', path: half, nextContent: `# 第一章下\n${below}` },
        {
          action: 'modify',
          path: CHAPTER,
          previousContent: isSaved ? typed : before,
          nextContent: isSaved ? `${above}船来了。` : above,
        },
      ] as const;
      for (const { path, nextContent } of changes) disk.set(path, nextContent);
      await followDisk();
      await followMoves('雾渡', changes);
    });
    await saveDocument();
    await quiet();
    expect(workspace().pendingDiskFilePath).toBe(null);
    expect([disk.get(CHAPTER), disk.get(half)]).toEqual([
      `${above}船来了。`,
      `# 第一章下\n${below}`,
    ]);
  },
);

test('who writes on in the little that is left of a divided chapter stays there', async () => {
  const [above, half] = ['# 第一章\n雾从河心慢慢地起来。', '正文/第一章下.md'];
  const below = '火从盐仓的北角烧起来，谁也没有喊。老人在灯下数着铜钱，数了三遍。';
  const previousContent = `${above}\n${below}`;
  disk.set(CHAPTER, previousContent);
  await loadFromDisk('雾渡', CHAPTER);
  await whileAgentWorks('雾渡', async () => {
    disk.set(CHAPTER, above).set(half, below);
    await followDisk();
    type(`${above}船来了。`);
    await saveDocument();
    await followMoves('雾渡', [
      { action: 'create', path: half, nextContent: below },
      { action: 'modify', path: CHAPTER, previousContent, nextContent: above },
    ]);
  });
  expect(workspace().selectedFile?.path).toBe(CHAPTER);
  expect([disk.get(CHAPTER), disk.get(half)]).toEqual([`${above}船来了。`, below]);
});

test('a chapter that the agent and its author have written in stays open when the agent then moves it', async () => {
  const to = '卷一/第一章.md';
  await followMoves('雾渡', [
    { action: 'create', path: to, nextContent: '雾。船来了。灯灭了。' },
    { action: 'modify', path: CHAPTER, previousContent: '雾。', nextContent: '雾。船来了。' },
    { action: 'delete', path: CHAPTER, previousContent: '雾。船来了。灯灭了。' },
  ]);
  expect(workspace().selectedFile?.path).toBe(to);
});

test('what the agent leaves out of a chapter that gets another number goes back there', async () => {
  const [next, last] = ['正文/第二章.md', '正文/第三章.md'];
  const [fog, fire] = ['雾从河心慢慢地起来。', '火从盐仓的北角烧起来，谁也没有喊。'];
  const key = '他把钥匙扔进了江里。';
  const own = `# 第二章\n${fire}\n${key}`;
  disk.set(next, `# 第二章\n${fire}`);
  await open(next);
  await whileAgentWorks('雾渡', async () => {
    type(own);
    await saveDocument();
    await open();
    const changes = [
      { action: 'modify', path: next, previousContent: own, nextContent: `# 第二章\n${fog}` },
      { action: 'create', path: last, nextContent: `# 第三章\n${fire}` },
    ] as const;
    for (const { path, nextContent } of changes) disk.set(path, nextContent);
    await followMoves('雾渡', changes);
  });
  expect(disk.get(last)).toBe(`# 第三章\n${fire}\n${key}`);
});

test('a chapter goes along with new names for its people, also where it was opened long ago', async () => {
  const to = '正文/第三章 挑夫罗四.md';
  const text = (name: string, boss: string) =>
    `# 第三章 挑夫${name}\n\n跳板是湿的。${name}挑着两筐盐走到一半，脚底一滑，人就下去了。\n\n${boss}站在岸上，手里攥着一只湿了的布鞋。`;
  disk.set(CHAPTER, text('郝三', '佟九'));
  await open(CHAPTER);
  await followMoves('雾渡', [
    { action: 'create', path: to, nextContent: text('罗四', '佟世安') },
    { action: 'delete', path: CHAPTER, previousContent: text('郝三', '佟世安') },
  ]);
  expect(workspace().selectedFile?.path).toBe(to);
});

test('unsaved words stay out of a chapter that took the place of theirs before the agent moved it', async () => {
  type('雾散。');
  await followMoves('雾渡', [
    { action: 'create', path: '正文/第三章.md', nextContent: '船。' },
    { action: 'delete', path: CHAPTER, previousContent: '船。' },
  ]);
  expect(workspace().selectedFile?.path).toBe(CHAPTER);
});

test('a chapter that moves to where it is open already has one text there, with all that was typed', async () => {
  const to = '卷一/第一章.md';
  const moves = [
    { action: 'create', path: to, nextContent: '雾。' },
    { action: 'delete', path: CHAPTER },
  ] as const;
  type('雾散。');
  disk.delete(CHAPTER);
  disk.set(to, '雾。');
  workspace().addRightPanelFileTab();
  await open(to);
  // Whether the host can tidy up behind it or not, the agent's work is done.
  disk.set('silent', '');
  await followMoves('雾渡', moves);
  expect(workspace()).toMatchObject({ selectedFile: { path: to }, draftFileContent: '雾散。' });
});

test('a chapter that is renamed in another program stays open, and none is taken for an older copy', async () => {
  const to = '第一卷/第一章 雾.md';
  disk.set('旧稿/第一章.md', '雾。');
  await look();
  type('雾散。');
  // Some programs put it aside or take it away first, and put it there later.
  disk.move(CHAPTER, `${CHAPTER}.bak`);
  await look();
  disk.delete(`${CHAPTER}.bak`);
  await look();
  expect(workspace().selectedFile?.path).toBe(CHAPTER);
  disk.set(to, '雾。');
  await look();
  expect((await saveDocument()).kind).toBe('saved');
  expect([disk.get(to), disk.get('旧稿/第一章.md'), disk.has(CHAPTER)]).toEqual([
    '雾散。',
    '雾。',
    false,
  ]);
});

test('where chapters are numbered anew each open one goes on, and one that is written anew stays', async () => {
  const tabs = () => workspace().rightPanelTabs.flatMap((tab) => (tab.kind === 'files' ? tab : []));
  const next = '正文/第二章.md';
  workspace().addRightPanelFileTab();
  await open(next);
  await look();
  type('船来了。');
  disk.move(next, '正文/第三章.md');
  disk.move(CHAPTER, next);
  await look();
  expect(tabs().map(({ selectedFile }) => selectedFile?.path)).toEqual([next, '正文/第三章.md']);
  expect((await saveDocument()).kind).toBe('saved');
  disk.set('旧稿/第二章.md', '雾。').set(next, '大雾。');
  await look();
  expect(tabs()[0]?.selectedFile?.path).toBe(next);
  expect([...disk.values()].sort()).toEqual(['大雾。', '船来了。', '雾。'].sort());
});

test('a chapter that comes back to where unsaved words wait for it shows them', async () => {
  const next = '正文/第二章.md';
  await look();
  type('雾散。');
  // Written a moment ago, it is not known again in its new place: the words stay behind.
  disk.set(next, '船来。');
  await swap(CHAPTER, next);
  await open(next);
  await quiet();
  await swap(CHAPTER, next);
  expect(workspace()).toMatchObject({
    selectedFile: { path: CHAPTER },
    draftFileContent: '雾散。',
  });
});

test('what is typed last into a chapter that has been moved goes along when its tab is closed', async () => {
  await look();
  type('雾散。');
  disk.move(CHAPTER, '第一卷/第一章.md');
  workspace().closeRightPanelTab(workspace().activeRightPanelTabId ?? '');
  await quiet();
  expect([disk.get('第一卷/第一章.md'), disk.has(CHAPTER), kept.size]).toEqual([
    '雾散。',
    false,
    0,
  ]);
});

test('unsaved words go to where their chapter was moved just before the program was closed', async () => {
  const [name, startedFrom, text] = ['正文/第二章.md', '船。', '船来了。'];
  kept.set(`document ${name}`, { kind: 'document', name, startedFrom, text });
  disk.move(name, '第一卷/第二章.md');
  // A window that has just been opened has never listed its files.
  workspace().setSelection('刚打开的', null);
  await offerLeftWords('刚打开的');
  expect([disk.get('第一卷/第二章.md'), disk.has(name)]).toEqual([text, false]);
});

test('one file in two tabs: closing the one after it has been moved takes the other along', async () => {
  const moved = '第一卷/第一章.md';
  workspace().addRightPanelFileTab();
  await open();
  await look();
  type('雾散。');
  disk.move(CHAPTER, moved);
  workspace().closeRightPanelTab(workspace().activeRightPanelTabId ?? '');
  await quiet();
  workspace().setRightPanelTab('files');
  type('雾散。天亮。');
  workspace().closeRightPanelTab(workspace().activeRightPanelTabId ?? '');
  await quiet();
  expect([disk.get(moved), disk.has(CHAPTER), kept.size]).toEqual(['雾散。天亮。', false, 0]);
});

const closeTab = () => workspace().closeRightPanelTab(workspace().activeRightPanelTabId ?? '');
test.each([
  [
    'one of its tabs is closed',
    () => {
      type('雾起。');
      void saveDocument();
      closeTab();
    },
  ],
  [
    'both its tabs are closed',
    () => {
      closeTab();
      type('雾起。');
      closeTab();
    },
  ],
])('nothing waits for a chapter any more that is moved while %s', async (_, close) => {
  workspace().addRightPanelFileTab();
  await open();
  await look();
  close();
  disk.move(CHAPTER, '第一卷/第一章.md');
  await look();
  await quiet();
  expect([disk.get('第一卷/第一章.md'), disk.has(CHAPTER), kept.size]).toEqual([
    '雾起。',
    false,
    0,
  ]);
});

test('a word that is kept, and deleted before it is saved, does not come back', async () => {
  type('雾起。');
  await keepOpenDrafts();
  type('雾。');
  closeTab();
  await quiet();
  await flushEdits();
  expect([disk.get(CHAPTER), kept.size]).toEqual(['雾。', 0]);
});

test('words that wait for a chapter stay where another one has come to its place, and is open', async () => {
  const next = '正文/第二章.md';
  await open(next);
  type('船来。');
  disk.set(next, '雾。');
  await open(CHAPTER);
  await quiet();
  workspace().moveDocuments([{ file: { path: CHAPTER, content: '雾。' }, to: next }]);
  await keepOpenDrafts();
  expect(kept.get(`document ${next}`)?.text).toBe('船来。');
});

test('a chapter just begun is not joined with another that takes its number', async () => {
  disk.set(CHAPTER, '# 第一章 雾\n\n雾从河心慢慢地起来。');
  await followDisk();
  type('# 第一章 雾\n\n船来了。\n\n雾从河心慢慢地起来。');
  disk.set(CHAPTER, '# 第一章 火\n\n火从盐仓的北角烧起来。\n\n谁也没有喊。');
  await followDisk();
  expect(workspace().pendingDiskFilePath).toBe(CHAPTER);
});

test('who turns away from a chapter while the agent joins it to another finds their words there, once', async () => {
  const next = '正文/第二章.md';
  const [fog, fire] = ['雾从河心慢慢地起来。', '火从盐仓的北角烧起来。'];
  disk.set(CHAPTER, fog).set(next, fire);
  await followDisk();
  await whileAgentWorks('雾渡', async () => {
    type(`${fog}船来了。`);
    disk.set(next, `${fire}\n${fog}`).delete(CHAPTER);
    await open('设定.md');
    await quiet();
    await flushEdits();
    await followMoves('雾渡', [
      { action: 'modify', path: next, previousContent: fire, nextContent: `${fire}\n${fog}` },
      { action: 'delete', path: CHAPTER, previousContent: fog },
    ]);
  });
  await open(next);
  await saveDocument();
  expect([disk.has(CHAPTER), disk.get(next)]).toEqual([false, `${fire}\n${fog}船来了。`]);
});

test('a chapter whose tab was the last one to be closed goes along when the agent moves it', async () => {
  const to = '卷一/第一章.md';
  closeTab();
  await followMoves('雾渡', [
    { action: 'create', path: to, nextContent: '雾。' },
    { action: 'delete', path: CHAPTER, previousContent: '雾。' },
  ]);
  workspace().setRightPanelTab('files');
  expect(workspace().selectedFile?.path).toBe(to);
});

test('unsaved words of a closed chapter go along with it, at whatever moment another one is opened', async () => {
  const to = '正文/第三章.md';
  const [fog, ship] = ['雾从河心慢慢地起来。', '船靠岸了，没有人下来。'];
  const [before, now, moved] = [`# 第一章\n${fog}`, `# 第一章\n${ship}`, `# 第三章\n${fog}`];
  for (let turns = 0; turns < 12; turns += 1) {
    disk.set(CHAPTER, before).set(to, moved);
    await open();
    type(`${before}灯灭了。`);
    disk.set(CHAPTER, now);
    closeTab();
    await quiet();
    const moving = followMoves('雾渡', [
      { action: 'create', path: to, nextContent: moved },
      { action: 'modify', path: CHAPTER, previousContent: before, nextContent: now },
    ]);
    for (let turn = 0; turn < turns; turn += 1)
      await new Promise((resolve) => setImmediate(resolve));
    workspace().setSelectedFile({ path: '正文/第二章.md', content: '船。' });
    await moving;
    expect(kept.get(`document ${to}`)?.text).toBe(`${before}灯灭了。`);
    await forgetFiles('雾渡', () => true);
  }
});

test('what was saved in the first half of a chapter does not come into the second, once that is divided', async () => {
  const half = '正文/第一章下.md';
  const [above, below] = [
    '# 第一章\n\n雾从河心慢慢地起来。',
    '火从盐仓的北角烧起来。\n\n谁也没有喊。',
  ];
  disk.set(CHAPTER, `${above}\n\n${below}`);
  await loadFromDisk('雾渡', CHAPTER);
  await whileAgentWorks('雾渡', async () => {
    const previousContent = `${above}\n\n船来了。\n\n${below}`;
    type(previousContent);
    await saveDocument();
    await open('正文/第二章.md');
    const changes = [
      { action: 'create', path: half, nextContent: `# 第一章下\n\n${below}` },
      { action: 'modify', path: CHAPTER, previousContent, nextContent: `${above}\n\n船来了。` },
    ] as const;
    for (const { path, nextContent } of changes) disk.set(path, nextContent);
    await followMoves('雾渡', changes);
  });
  await quiet();
  expect(disk.get(half)).toBe(`# 第一章下\n\n${below}`);
});

test('no save puts another chapter in the place of a copy', async () => {
  const copy = '备份/第一章.md';
  const [fog, fire] = ['雾从河心慢慢地起来。', '火从盐仓的北角烧起来。'];
  disk.set(CHAPTER, fog).set(copy, fog);
  await followDisk();
  await whileAgentWorks('雾渡', async () => {
    const previousContent = `${fog}\n船来了。`;
    type(previousContent);
    await saveDocument();
    disk.set('knowing agent', '').set(CHAPTER, fire);
    await followDisk();
    disk.delete('knowing agent');
    await followMoves('雾渡', [
      { action: 'create', path: copy, nextContent: fog },
      { action: 'modify', path: CHAPTER, previousContent, nextContent: fire },
      { action: 'create', path: '正文/第三章.md', nextContent: `${fog}灯灭了。` },
    ]);
  });
  expect(workspace().selectedFile?.path).toBe('正文/第三章.md');
  await saveDocument();
  expect(disk.get(copy)).not.toContain(fire);
});

test('whatever the author and the agent do, no word of either is lost', async () => {
  const authors: string[] = [];
  const agents: string[] = [];
  const paths = [CHAPTER, '正文/第二章.md'];
  for (let seed = 1; seed <= 15; seed += 1) {
    let state = seed * 7919;
    const pick = (count: number) => {
      state = (state * 1103515245 + 12345) % 2147483648;
      return Math.floor((state / 2147483648) * count);
    };
    const history: string[] = [];
    const steps = [
      () => {
        const { rightPanelTab, selectedFile, draftFileContent } = workspace();
        if (rightPanelTab !== 'files' || !selectedFile) return;
        authors.push(`我${authors.length}。`);
        type(draftFileContent + authors.at(-1));
      },
      () => {
        const path = paths[pick(2)] ?? '';
        agents.push(`它${agents.length}。`);
        const text = disk.get(path);
        disk.set(path, pick(2) ? `${text}${agents.at(-1)}` : `${agents.at(-1)}\n\n${text}`);
      },
      async () => {
        const which = pick(2);
        const to = `${seed}.${history.length}.md`;
        disk.move(paths[which] ?? '', to);
        paths[which] = to;
        await look();
      },
      () => swap(paths[0] ?? '', paths[1] ?? ''),
      () => void saveDocument(),
      () => void followDisk().catch(noticeGone),
      () => void workspace().addRightPanelFileTab(),
      () => {
        const tabs = workspace().rightPanelTabs;
        workspace().setActiveRightPanelTab(tabs[pick(tabs.length)]?.id ?? '');
      },
      () => workspace().closeRightPanelTab(workspace().activeRightPanelTabId ?? ''),
      async () => {
        // As the store opens a file: what has been typed is saved first.
        const path = paths[pick(2)] ?? '';
        await flushEdits();
        const file = { path, content: disk.get(path) ?? '' };
        await quiet();
        if (workspace().selectedProjectId === '雾渡') await showDocument('雾渡', file);
      },
      () => workspace().setSelection(pick(2) ? '雾渡' : '别的', null),
      reload,
      quiet,
    ];
    for (let step = 0; step < 40; step += 1) {
      const chosen = pick(steps.length);
      history.push(String(chosen));
      await steps[chosen]?.();
    }
    await quiet();
    const drafts = workspace().rightPanelTabs.map((tab) =>
      tab.kind === 'files' ? tab.draftFileContent : '',
    );
    const files = [...disk.values()].join();
    const everywhere = [files, ...[...kept.values()].map(({ text }) => text), ...drafts].join();
    const lost = [
      ...agents.filter((word) => !files.includes(word)),
      ...authors.filter((word) => !everywhere.includes(word)),
    ];
    expect(lost, `seed ${seed}: ${history.join(' ')}`).toEqual([]);
    // What is offered back is more than the file has, or it would only hide the newer text.
    const idle = [...kept.values()].filter(({ text }) =>
      authors.every((word) => files.includes(word) || !text.includes(word)),
    );
    expect(idle, `seed ${seed}: ${history.join(' ')}`).toEqual([]);
  }
});
