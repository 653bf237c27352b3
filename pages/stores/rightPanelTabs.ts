import { baseName } from '../../shared/paths';
import type { ProjectFileContent } from '../../shared/records/file';

/** A document as the files view holds it. */
export interface OpenFile extends Omit<ProjectFileContent, 'updatedAt'> {
  readonly updatedAt?: string;
  /** Tells its editor from others, where it is not the path: a document that was moved keeps its own. */
  readonly openedAs?: string;
  /** Others have written over it since, and an undo brought it back: its author says which of the two is to stay. */
  readonly isBroughtBack?: boolean;
  /** Others have written to it beside its author, whose undo goes past that. */
  readonly isJoined?: boolean;
}

export const openedAs = (file: OpenFile | null): string => file?.openedAs ?? file?.path ?? '';

/** Where another text stands in a file by now, a tab may still hold the one that stood there. */
export const isSameDocument = (one: OpenFile, other: OpenFile): boolean =>
  one.path === other.path && one.content === other.content;

export interface MovedDocument {
  readonly file: OpenFile;
  readonly to: string;
}

/** A document with the text that the author has on the screen, saved or not. */
export interface Draft {
  readonly selectedFile: OpenFile | null;
  readonly draftFileContent: string;
}

/** What a files tab shows. The store mirrors that of the active one. */
export interface FilesView extends Draft {
  /** Relative to the project; empty for its top. */
  readonly fileDirectory: string;
}

interface Tab<Kind extends string> {
  readonly id: string;
  readonly kind: Kind;
  readonly title: string;
}

export interface FilesTab extends Tab<'files'>, FilesView {}
export interface BrowserTab extends Tab<'browser'> {
  /** Empty for a blank page. */
  readonly url: string;
}
export type RightPanelTab = FilesTab | BrowserTab | Tab<'review'> | Tab<'projectSite'>;
export type RightPanelTabKind = RightPanelTab['kind'];

export const PROJECT_SITE_TAB_ID = 'project-site';
const UNTITLED_FILES = '打开文件';
const UNTITLED_PAGE = '新标签页';

export const emptyFilesView: FilesView = {
  selectedFile: null,
  draftFileContent: '',
  fileDirectory: '',
};

export const projectSiteTab: RightPanelTab = {
  id: PROJECT_SITE_TAB_ID,
  kind: 'projectSite',
  title: '项目总控',
};

export const reviewTab: RightPanelTab = { id: 'review', kind: 'review', title: '审查' };

const filesTitle = ({ selectedFile }: FilesView): string =>
  selectedFile ? baseName(selectedFile.path) : UNTITLED_FILES;

export const newFilesTab = (view: FilesView = emptyFilesView): FilesTab => ({
  id: `file-${crypto.randomUUID()}`,
  kind: 'files',
  title: filesTitle(view),
  selectedFile: view.selectedFile,
  draftFileContent: view.draftFileContent,
  fileDirectory: view.fileDirectory,
});

export const withView = (tab: FilesTab, view: Partial<FilesView>): FilesTab => {
  const changed = { ...tab, ...view };
  return { ...changed, title: filesTitle(changed) };
};

export const newBrowserTab = (url = '', title = ''): BrowserTab => ({
  id: `browser-${crypto.randomUUID()}`,
  kind: 'browser',
  title: title.trim() || UNTITLED_PAGE,
  url,
});

export const isProjectSite = ({ id }: RightPanelTab): boolean => id === PROJECT_SITE_TAB_ID;

/** The project site stands first, exactly once, or nowhere when the author has switched it off. */
export function normalizeRightPanelTabs(
  tabs: readonly RightPanelTab[],
  hasProjectSite: boolean,
): readonly RightPanelTab[] {
  const others = tabs.filter((tab) => !isProjectSite(tab));
  const wanted = hasProjectSite ? [tabs.find(isProjectSite) ?? projectSiteTab, ...others] : others;
  const isUnchanged =
    wanted.length === tabs.length && wanted.every((tab, index) => tab === tabs[index]);
  return isUnchanged ? tabs : wanted;
}

export function moveTab(
  tabs: readonly RightPanelTab[],
  movedId: string,
  targetId: string,
  position: 'before' | 'after',
): readonly RightPanelTab[] {
  const moved = tabs.find(({ id }) => id === movedId);
  if (!moved || isProjectSite(moved) || movedId === targetId) return tabs;
  const others = tabs.filter((tab) => tab !== moved);
  const target = others.findIndex(({ id }) => id === targetId);
  if (target < 0) return tabs;
  return others.toSpliced(position === 'after' ? target + 1 : target, 0, moved);
}

/** The tab that takes over when this one closes: its left neighbour, else the first. */
export function tabAfterClosing(
  tabs: readonly RightPanelTab[],
  closedId: string,
): RightPanelTab | undefined {
  const left = tabs.findIndex(({ id }) => id === closedId) - 1;
  return tabs.filter(({ id }) => id !== closedId)[Math.max(0, left)];
}

export const hasUnsavedDraft = ({ selectedFile: file, draftFileContent }: Draft): boolean =>
  file !== null && (file.isBroughtBack === true || draftFileContent !== file.content);
