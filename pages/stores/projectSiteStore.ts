import { create } from 'zustand';
import type { ProjectDomain } from '../../shared/records/archive';
import type { ProjectFacts, RecountScope } from '../../shared/records/facts';
import type { ProjectFileEntry } from '../../shared/records/file';
import {
  defaultSceneDefinition,
  findScenePage,
  firstScenePage,
  type SceneDefinition,
} from '../../shared/scenes';
import { bridge } from '../bridge/bridge';
import { errorText } from './errorText';
import { useSettingsStore } from './settingsStore';

type Phase = 'idle' | 'loading' | 'ready' | 'error';

/** Reading a chapter with nothing beside it; the desk then comes back to where it stood. */
export interface FocusModeState {
  readonly active: boolean;
  readonly restoreScrollTop: number | null;
}

interface ProjectSiteState {
  readonly projectId: string | null;
  readonly sceneDefinition: SceneDefinition;
  readonly facts: ProjectFacts | null;
  readonly domain: ProjectDomain | null;
  /** The host is building the archive anew. */
  readonly domainRefreshing: boolean;
  readonly activePageId: string;
  readonly phase: 'idle' | 'skeleton' | 'ready' | 'error';
  readonly loadedBlocks: { readonly facts: boolean; readonly scene: boolean };
  readonly refreshedAt: string | null;
  /** Documents have changed since they were counted. */
  readonly isOutdated: boolean;
  readonly errorMessage: string | null;
  readonly manuscriptEntries: readonly ProjectFileEntry[];
  readonly manuscriptEntriesProjectId: string | null;
  readonly manuscriptEntriesPhase: Phase;
  readonly manuscriptActivePath: string | null;
  readonly manuscriptContentPath: string | null;
  readonly manuscriptContent: string;
  readonly manuscriptContentPhase: Phase;
  /** The chapter may have changed since it was read. It stands until it has been read again. */
  readonly isManuscriptContentOld: boolean;
  readonly focusMode: FocusModeState;
  readonly dramaActiveEpisode: string | null;
  readonly dramaScriptView: 'script' | 'shots';
}

interface ProjectSiteActions {
  loadProjectSite(projectId: string): Promise<void>;
  /** Reads again what is shown. It stands until the answers are there. */
  reloadProjectSite(): Promise<void>;
  recountProjectSite(scope?: RecountScope): Promise<void>;
  /** Whoever changes the documents of a work says so: whoever looks at the work next finds it counted anew. */
  noteChange(projectId: string): void;
  applyDomainUpdated(projectId: string): Promise<void>;
  applyDomainRefreshing(projectId: string, isRefreshing: boolean): void;
  setActivePageId(pageId: string): void;
  setDramaActiveEpisode(episodeId: string | null): void;
  setDramaScriptView(view: ProjectSiteState['dramaScriptView']): void;
  setManuscriptEntries(projectId: string, entries: readonly ProjectFileEntry[]): void;
  setManuscriptEntriesPhase(phase: Phase): void;
  setManuscriptActivePath(path: string | null): void;
  setManuscriptContent(path: string, text: string): void;
  setManuscriptContentPhase(phase: Phase): void;
  /** Asks for another look at the chapters and the one that is open. */
  outdateManuscript(): void;
  enterFocusMode(scrollTop: number): void;
  /** Answers where the desk stood before. */
  exitFocusMode(): number | null;
  resetProjectSite(): void;
}

export type ProjectSiteStore = ProjectSiteState & ProjectSiteActions;

function initialState(): ProjectSiteState {
  const sceneDefinition = defaultSceneDefinition('novel');
  return {
    projectId: null,
    sceneDefinition,
    facts: null,
    domain: null,
    domainRefreshing: false,
    activePageId: firstScenePage(sceneDefinition)?.id ?? 'overview',
    phase: 'idle',
    loadedBlocks: { facts: false, scene: false },
    refreshedAt: null,
    isOutdated: false,
    errorMessage: null,
    manuscriptEntries: [],
    manuscriptEntriesProjectId: null,
    manuscriptEntriesPhase: 'idle',
    manuscriptActivePath: null,
    manuscriptContentPath: null,
    manuscriptContent: '',
    manuscriptContentPhase: 'idle',
    isManuscriptContentOld: false,
    focusMode: { active: false, restoreScrollTop: null },
    dramaActiveEpisode: null,
    dramaScriptView: 'script',
  };
}

/** The work's overview in the right panel. */
export const useProjectSiteStore = create<ProjectSiteStore>()((set, get) => {
  /** Every answer may come for a project that the author has left meanwhile. */
  const load = async (projectId: string) => {
    const isCurrent = () => get().projectId === projectId;
    set({ errorMessage: null, phase: 'skeleton' });
    try {
      const scene = await bridge.getProjectScene(projectId);
      if (!isCurrent()) return;
      const page = findScenePage(scene, get().activePageId) ?? firstScenePage(scene);
      set({
        sceneDefinition: scene,
        activePageId: page?.id ?? get().activePageId,
        loadedBlocks: { ...get().loadedBlocks, scene: true },
      });
      const [facts, { domain }] = await Promise.all([
        bridge.getProjectFacts(projectId),
        bridge.getProjectDomain(projectId),
      ]);
      if (!isCurrent()) return;
      set({
        domain,
        facts,
        loadedBlocks: { facts: true, scene: true },
        phase: 'ready',
        refreshedAt: facts?.generatedAt ?? null,
      });
    } catch (error) {
      if (isCurrent()) set({ errorMessage: errorText(error), phase: 'error' });
    }
  };

  return {
    ...initialState(),

    async loadProjectSite(projectId) {
      const { projectId: shown, phase } = get();
      if (shown === projectId && (phase === 'skeleton' || phase === 'ready')) return;
      if (shown !== projectId) {
        get().resetProjectSite();
        set({ projectId });
      }
      await load(projectId);
    },

    async reloadProjectSite() {
      const { projectId } = get();
      if (projectId === null) return;
      get().outdateManuscript();
      await load(projectId);
    },

    async recountProjectSite(scope = 'full') {
      const { projectId } = get();
      if (projectId === null) return;
      await bridge.recountProject(projectId, scope);
      if (get().projectId === projectId) await get().reloadProjectSite();
    },

    noteChange(projectId) {
      if (get().projectId === projectId) set({ isOutdated: true });
    },

    async applyDomainUpdated(projectId) {
      if (get().projectId !== projectId) return;
      const { domain } = await bridge.getProjectDomain(projectId);
      if (get().projectId === projectId) set({ domain });
    },

    applyDomainRefreshing(projectId, domainRefreshing) {
      if (get().projectId === projectId) set({ domainRefreshing });
    },

    setActivePageId(activePageId) {
      if (findScenePage(get().sceneDefinition, activePageId)) set({ activePageId });
    },

    setDramaActiveEpisode: (dramaActiveEpisode) => set({ dramaActiveEpisode }),
    setDramaScriptView: (dramaScriptView) => set({ dramaScriptView }),
    setManuscriptEntries: (manuscriptEntriesProjectId, manuscriptEntries) =>
      set({ manuscriptEntries, manuscriptEntriesProjectId, manuscriptEntriesPhase: 'ready' }),
    setManuscriptEntriesPhase: (manuscriptEntriesPhase) => set({ manuscriptEntriesPhase }),
    setManuscriptActivePath: (manuscriptActivePath) => set({ manuscriptActivePath }),
    setManuscriptContent: (manuscriptContentPath, manuscriptContent) =>
      set({
        manuscriptContent,
        manuscriptContentPath,
        manuscriptContentPhase: 'ready',
        isManuscriptContentOld: false,
      }),
    setManuscriptContentPhase: (manuscriptContentPhase) => set({ manuscriptContentPhase }),
    outdateManuscript: () =>
      set({ manuscriptEntriesProjectId: null, isManuscriptContentOld: true }),

    enterFocusMode(scrollTop) {
      if (!get().focusMode.active) {
        const restoreScrollTop = Number.isFinite(scrollTop)
          ? Math.max(0, Math.trunc(scrollTop))
          : 0;
        set({ focusMode: { active: true, restoreScrollTop } });
      }
      useSettingsStore.getState().setPreviewMaximized(true);
    },

    exitFocusMode() {
      const { restoreScrollTop } = get().focusMode;
      set({ focusMode: { active: false, restoreScrollTop: null } });
      useSettingsStore.getState().setPreviewMaximized(false);
      return restoreScrollTop;
    },

    resetProjectSite() {
      if (get().focusMode.active) useSettingsStore.getState().setPreviewMaximized(false);
      set(initialState());
    },
  };
});
