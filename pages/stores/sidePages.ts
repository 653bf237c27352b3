import type { ComponentType } from 'react';
import type { ActivePage } from './workspaceStore';

export type SidePageId = Exclude<ActivePage, 'workspace'>;

export interface SidePageProps {
  readonly isLeftSidebarCollapsed: boolean;
  readonly projectId: string;
  readonly projectName: string;
}

interface SidePage {
  /** Shown while the page loads. */
  readonly label: string;
  readonly load: () => Promise<ComponentType<SidePageProps>>;
}

/** Each side page is a chunk of its own: the workspace opens without them. */
const sidePages: Readonly<Record<SidePageId, SidePage>> = {
  skills: {
    label: 'skill市场',
    load: async () => (await import('../skills/SkillsPage')).SkillsPage,
  },
  'ai-imitation': {
    label: 'AI图书馆',
    load: async () => (await import('../side-pages/library/AiImitationPage')).AiImitationPage,
  },
  daily: {
    label: '每日情报',
    load: async () => (await import('../side-pages/DailyPage')).DailyPage,
  },
  automation: {
    label: '自动化',
    load: async () => (await import('../side-pages/automation/AutomationPage')).AutomationPage,
  },
  detect: {
    label: 'zu检测',
    load: async () => (await import('../side-pages/detect/DetectPage')).DetectPage,
  },
  'book-deconstruction': {
    label: '拆书',
    load: async () =>
      (await import('../book-deconstruction/BookDeconstructionPage')).BookDeconstructionPage,
  },
};

export const isSidePage = (page: string): page is SidePageId => Object.hasOwn(sidePages, page);

export const labelOf = (page: SidePageId): string => sidePages[page].label;

const loaded = new Map<SidePageId, ComponentType<SidePageProps>>();
const loading = new Map<SidePageId, Promise<ComponentType<SidePageProps>>>();

export const loadedPage = (page: SidePageId) => loaded.get(page);

/** Loads a page once. A failure is forgotten, so that the next call tries again. */
export function loadPage(page: SidePageId): Promise<ComponentType<SidePageProps>> {
  const pending = loading.get(page);
  if (pending) return pending;
  const fresh = sidePages[page].load().then(
    (component) => {
      loaded.set(page, component);
      return component;
    },
    (error) => {
      loading.delete(page);
      throw error;
    },
  );
  loading.set(page, fresh);
  return fresh;
}

/** For whoever points at the way to a page: it will be there when they press. */
export function prefetchPage(page: SidePageId): void {
  loadPage(page).catch(() => {});
}
