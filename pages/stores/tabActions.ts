import { documentOf, foundAt, lastSaved } from './documents/saveDraft';
import { collectTyping } from './documents/typing';
import {
  type BrowserTab,
  type Draft,
  emptyFilesView,
  type FilesView,
  isSameDocument,
  type MovedDocument,
  moveTab,
  newBrowserTab,
  newFilesTab,
  normalizeRightPanelTabs,
  type OpenFile,
  openedAs,
  PROJECT_SITE_TAB_ID,
  type RightPanelTab,
  type RightPanelTabKind,
  reviewTab,
  tabAfterClosing,
  withView,
} from './rightPanelTabs';
import { useSettingsStore } from './settingsStore';

export interface TabState extends FilesView {
  readonly rightPanelTabs: readonly RightPanelTab[];
  readonly activeRightPanelTabId: string | null;
  readonly rightPanelTab: RightPanelTabKind;
  /** Each change asks the files view to show its tree. */
  readonly fileTreeOpenSignal: number;
  /** The file that the review tab shows first. */
  readonly fileReviewFocusPath: string | null;
}

export interface TabActions {
  addRightPanelFileTab(options?: { readonly revealFileTree?: boolean }): string;
  addRightPanelBrowserTab(url?: string, title?: string): string;
  openRightPanelReviewTab(): void;
  setRightPanelTab(kind: RightPanelTabKind): void;
  setActiveRightPanelTab(id: string): void;
  closeRightPanelTab(id: string): void;
  reorderRightPanelTab(movedId: string, targetId: string, position?: 'before' | 'after'): void;
  /** Sees to it that the open panel shows something. */
  ensureDefaultRightPanelTab(): void;
  /** Closes what belongs to the work. Websites stay: with them would go what was typed there. */
  resetRightPanelTabs(): void;
  updateRightPanelBrowserTab(id: string, patch: Partial<Pick<BrowserTab, 'url' | 'title'>>): void;
  setSelectedFile(file: OpenFile | null): void;
  /** Documents were saved: the tabs that hold them go on from there. Their drafts stay. */
  followSaves(): void;
  /**
   * Shows a file as it is now in every tab that holds it, in the place of what was typed there; with a
   * text, that one stands over it unsaved.
   */
  reloadOpenFile(file: OpenFile, text?: string): void;
  /** Documents lie somewhere else now, all at once: one may have taken the place of another. */
  moveDocuments(moves: readonly MovedDocument[]): void;
  /** Takes files that are gone out of every tab. */
  closeFiles(isGone: (path: string) => boolean): void;
  /** One document has one draft, in however many tabs it is open. An editor says of which one its text is. */
  setDraftFileContent(text: string, written?: OpenFile): void;
  setFileDirectory(directory: string): void;
}

const normalized = (tabs: readonly RightPanelTab[]) =>
  normalizeRightPanelTabs(tabs, useSettingsStore.getState().projectSiteEnabled);

/** What the store says once this tab is the active one; an id that names none changes nothing. */
export function rightPanelTabStateFor(
  tabId: string | undefined,
  tabs: readonly RightPanelTab[],
): Partial<TabState> {
  const tab = tabs.find(({ id }) => id === tabId);
  if (!tab) return {};
  return {
    activeRightPanelTabId: tab.id,
    rightPanelTab: tab.kind,
    ...(tab.kind === 'files' && {
      selectedFile: tab.selectedFile,
      draftFileContent: tab.draftFileContent,
      fileDirectory: tab.fileDirectory,
    }),
  };
}

const emptyTabs = () => ({
  ...emptyFilesView,
  activeRightPanelTabId: null,
  fileReviewFocusPath: null,
  rightPanelTab: 'files' as const,
  rightPanelTabs: normalized([]),
});

export const initialTabs = (): TabState => ({ ...emptyTabs(), fileTreeOpenSignal: 0 });

export function tabActions(
  set: (change: Partial<TabState>) => void,
  get: () => TabState,
  /** Sees to the text of a document that is about to leave its tab. */
  leave: (draft: Draft) => void,
): TabActions {
  /** For what shows another document: the last letters typed into this one are in it. */
  const getWithTyping = () => {
    collectTyping();
    return get();
  };
  const activateIn = (list: readonly RightPanelTab[], id: string | undefined) => {
    const rightPanelTabs = normalized(list);
    set({ rightPanelTabs, ...rightPanelTabStateFor(id, rightPanelTabs) });
  };
  const append = (tab: RightPanelTab) => {
    activateIn([...getWithTyping().rightPanelTabs, tab], tab.id);
    return tab.id;
  };
  /** The first tab of a kind, or a new one. */
  const showTab = (kind: RightPanelTabKind) => {
    const tabs = normalized(getWithTyping().rightPanelTabs);
    const existing = tabs.find((tab) => tab.kind === kind);
    if (existing || kind === 'projectSite') activateIn(tabs, existing?.id);
    else if (kind === 'browser') append(newBrowserTab());
    else append(kind === 'review' ? reviewTab : newFilesTab(get()));
  };
  const change = (id: string | null, tabAfter: (tab: RightPanelTab) => RightPanelTab) =>
    get().rightPanelTabs.map((tab) => (tab.id === id ? tabAfter(tab) : tab));
  /** The view of the active files tab, in the tab and in the mirror. */
  const changeView = (view: Partial<FilesView>) =>
    set({
      ...view,
      rightPanelTabs: change(get().activeRightPanelTabId, (tab) =>
        tab.kind === 'files' ? withView(tab, view) : tab,
      ),
    });

  const changeViews = (changeOf: (view: FilesView) => Partial<FilesView> | null | undefined) =>
    set({
      ...changeOf(get()),
      rightPanelTabs: get().rightPanelTabs.map((tab) => {
        const view = tab.kind === 'files' && changeOf(tab);
        return view ? withView(tab, view) : tab;
      }),
    });

  const changeDocument = (path: string, change: Partial<Draft>) =>
    changeViews(({ selectedFile }) => (selectedFile?.path === path ? change : undefined));

  /** The document as the tabs hold it. It is one and the same object in all of them. */
  const openDocument = (path: string) => {
    const holder = get().rightPanelTabs.find(
      (tab) => tab.kind === 'files' && tab.selectedFile?.path === path,
    );
    return holder?.kind === 'files' ? holder.selectedFile : null;
  };

  return {
    addRightPanelFileTab({ revealFileTree = true } = {}) {
      if (revealFileTree) set({ fileTreeOpenSignal: get().fileTreeOpenSignal + 1 });
      return append(newFilesTab());
    },
    addRightPanelBrowserTab: (url, title) => append(newBrowserTab(url, title)),
    openRightPanelReviewTab: () => showTab('review'),
    setRightPanelTab: showTab,
    setActiveRightPanelTab: (id) => activateIn(getWithTyping().rightPanelTabs, id),
    closeRightPanelTab(id) {
      const { rightPanelTabs: tabs, activeRightPanelTabId } = getWithTyping();
      if (id === PROJECT_SITE_TAB_ID) return;
      const closed = tabs.find((tab) => tab.id === id);
      if (closed?.kind === 'files') leave(closed);
      const next = id === activeRightPanelTabId ? tabAfterClosing(tabs, id)?.id : undefined;
      activateIn(
        tabs.filter((tab) => tab.id !== id),
        next,
      );
    },
    reorderRightPanelTab: (movedId, targetId, position = 'before') =>
      set({
        rightPanelTabs: normalized(moveTab(get().rightPanelTabs, movedId, targetId, position)),
      }),
    ensureDefaultRightPanelTab() {
      const tabs = normalized(get().rightPanelTabs);
      const isActive = tabs.some(({ id }) => id === get().activeRightPanelTabId);
      const first = tabs.find(({ id }) => id !== PROJECT_SITE_TAB_ID);
      if (isActive || first) activateIn(tabs, isActive ? undefined : first?.id);
      else append(newFilesTab(get()));
    },
    resetRightPanelTabs() {
      const { rightPanelTabs: tabs, activeRightPanelTabId } = getWithTyping();
      for (const tab of tabs) if (tab.kind === 'files') leave(tab);
      const rightPanelTabs = normalized(tabs.filter(({ kind }) => kind === 'browser'));
      set({
        ...emptyTabs(),
        rightPanelTabs,
        ...rightPanelTabStateFor(activeRightPanelTabId ?? undefined, rightPanelTabs),
      });
    },
    updateRightPanelBrowserTab: (id, patch) =>
      set({
        rightPanelTabs: change(id, (tab) =>
          tab.kind === 'browser'
            ? { ...tab, ...patch, title: patch.title?.trim() || tab.title }
            : tab,
        ),
      }),
    setSelectedFile(opened) {
      const isTaken = get().rightPanelTabs.some(
        (tab) =>
          tab.kind === 'files' &&
          tab.selectedFile?.path !== opened?.path &&
          openedAs(tab.selectedFile) === opened?.path,
      );
      const file = opened && isTaken ? { ...opened, openedAs: crypto.randomUUID() } : opened;
      const view = { selectedFile: file, draftFileContent: file?.content ?? '', fileDirectory: '' };
      const { rightPanelTabs, activeRightPanelTabId } = getWithTyping();
      const active = rightPanelTabs.find(({ id }) => id === activeRightPanelTabId);
      if (active?.kind === 'files') {
        if (active.selectedFile?.path !== file?.path) leave(active);
        activateIn(
          change(active.id, () => withView(active, view)),
          active.id,
        );
      } else if (file) append(newFilesTab(view));
      else set({ selectedFile: null, draftFileContent: '' });
    },
    followSaves: () =>
      changeViews(({ selectedFile }) => selectedFile && { selectedFile: lastSaved(selectedFile) }),
    reloadOpenFile(file, text = file.content) {
      const openedName = openDocument(file.path)?.openedAs ?? file.openedAs;
      // What is being saved follows that very document.
      const selectedFile = openedName === file.openedAs ? file : { ...file, openedAs: openedName };
      changeDocument(file.path, { selectedFile, draftFileContent: text });
    },
    moveDocuments(moves) {
      collectTyping();
      const moved = moves.map(({ file, to }) => ({ from: file, file: foundAt(to, file) }));
      changeViews(({ selectedFile: file }) => {
        const move = moved.find(({ from }) => file && isSameDocument(file, from));
        return move && { selectedFile: move.file };
      });
    },
    closeFiles: (isGone) =>
      changeViews(({ selectedFile }) =>
        selectedFile && isGone(selectedFile.path)
          ? { selectedFile: null, draftFileContent: '' }
          : undefined,
      ),
    setDraftFileContent(draftFileContent, written) {
      const { selectedFile: opened } = get();
      if (!opened) return changeView({ draftFileContent });
      const selectedFile = written ? documentOf(opened, written) : opened;
      changeDocument(opened.path, { selectedFile, draftFileContent });
    },
    setFileDirectory(fileDirectory) {
      leave(getWithTyping());
      changeView({ fileDirectory, selectedFile: null });
    },
  };
}
