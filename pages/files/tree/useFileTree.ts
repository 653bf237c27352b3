import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { ancestorDirectories } from '../../../shared/paths';
import type { ProjectFileEntry } from '../../../shared/records/file';
import { withMember } from '../../../shared/withMember';
import { bridge } from '../../bridge/bridge';
import { projectCapabilities } from '../../cloud/cloudIds';
import { useConversationStore } from '../../stores/conversationStore';
import { errorText } from '../../stores/errorText';
import { keepAsking } from '../../stores/keepAsking';
import { useSettingsStore } from '../../stores/settingsStore';
import { useWorkspaceStore } from '../../stores/workspaceStore';
import { isSameListing, type Listings, type Tree } from './folderListings';

const POLL_MS = 2000;
const CLOUD_POLL_MS = 15_000;

interface FileTreeState extends Tree {
  readonly loading: ReadonlySet<string>;
}

const emptyTree: FileTreeState = {
  listings: new Map(),
  expanded: new Set(),
  loading: new Set(),
  errors: new Map(),
};

/** Takes over new listings; where nothing is new, the tree is not drawn again. */
function withListings(tree: FileTreeState, listed: Listings): FileTreeState {
  const news = [...listed].filter(
    ([folder, list]) => !isSameListing(list, tree.listings.get(folder)),
  );
  if (news.length === 0) return tree;
  return { ...tree, listings: new Map([...tree.listings, ...news]) };
}

export interface FileTree {
  readonly tree: FileTreeState;
  readonly toggle: (folder: string) => void;
  /** Lists a folder again; fails with the host's reason. */
  readonly refresh: (folder: string) => Promise<void>;
  /** Deleted folders are no longer open. */
  readonly forget: (isGone: (path: string) => boolean) => void;
}

/**
 * The project's folders as the author opens them, kept as fresh as the disk. Those that lead to the
 * open file open by themselves.
 */
export function useFileTree(projectId: string, openPath?: string): FileTree {
  const showHidden = useSettingsStore(({ showHiddenDirectories }) => showHiddenDirectories);
  const refreshToken = useWorkspaceStore(({ fileTreeRefreshToken }) => fileTreeRefreshToken);

  const subject = `${projectId}:${showHidden}`;
  const [{ subject: shown, tree }, setShown] = useState({ subject, tree: emptyTree });
  // Another project begins with an empty tree, not with the one before.
  const current = shown === subject ? tree : emptyTree;
  const latest = useRef(current);
  latest.current = current;

  const change = useCallback(
    (next: (tree: FileTreeState) => FileTreeState) =>
      setShown((state) => {
        const before = state.subject === subject ? state.tree : emptyTree;
        const after = next(before);
        return after === before && state.subject === subject ? state : { subject, tree: after };
      }),
    [subject],
  );

  /** The stamps of the listings that the tree shows. */
  const shownStamps = useRef({ subject, of: new Map<string, string>() });
  const look = useCallback(
    async (folders: readonly string[], waitsForNews = false) => {
      if (shownStamps.current.subject !== subject) shownStamps.current = { subject, of: new Map() };
      const stamps = shownStamps.current.of;
      const known = waitsForNews ? folders.map((folder) => stamps.get(folder)) : undefined;
      const lists = await bridge.awaitFolderNews(projectId, folders, showHidden, known);
      const listed = new Map<string, readonly ProjectFileEntry[]>();
      let hasNews = false;
      for (const [index, list] of lists.entries()) {
        const folder = folders[index];
        if (!list || folder === undefined) continue;
        listed.set(folder, list.entries);
        hasNews ||= stamps.get(folder) !== list.stamp;
        stamps.set(folder, list.stamp);
      }
      change((before) => withListings(before, listed));
      // An open document may have gone to another folder.
      if (hasNews)
        useConversationStore
          .getState()
          .refreshReferenceFiles()
          .catch(() => {});
    },
    [projectId, showHidden, subject, change],
  );
  const refresh = useCallback((folder: string) => look([folder]), [look]);

  const load = useCallback(
    async (folder: string) => {
      const settle = (message?: string) =>
        change((before) => ({
          ...before,
          loading: withMember(before.loading, folder, false),
          errors: new Map(
            [...before.errors]
              .filter(([path]) => path !== folder)
              .concat(message ? [[folder, message]] : []),
          ),
        }));
      change((before) => ({ ...before, loading: withMember(before.loading, folder, true) }));
      try {
        await refresh(folder);
        settle();
      } catch (error) {
        settle(errorText(error, '无法读取文件夹'));
      }
    },
    [refresh, change],
  );

  useEffect(() => void load(''), [load]);

  const reveal = useCallback(
    (folders: readonly string[]) => {
      const { expanded, listings, loading } = latest.current;
      const closed = folders.filter((folder) => !expanded.has(folder));
      if (closed.length === 0) return;
      change((before) => ({ ...before, expanded: new Set([...before.expanded, ...closed]) }));
      for (const folder of closed) {
        // What was listed before stands at once, and is looked at again.
        if (listings.has(folder)) refresh(folder).catch(() => {});
        else if (!loading.has(folder)) void load(folder);
      }
    },
    [change, load, refresh],
  );
  useEffect(() => {
    if (openPath) reveal(ancestorDirectories(openPath));
  }, [openPath, reveal]);

  /** All open folders at once, or none: a half-read tree would make chapters vanish. */
  const refreshAll = useCallback(
    (waitsForNews?: boolean) => look(['', ...latest.current.expanded], waitsForNews),
    [look],
  );

  // biome-ignore lint/correctness/useExhaustiveDependencies: each new token asks for a look at the disk.
  useEffect(() => {
    if (refreshToken > 0) refreshAll().catch(() => {});
  }, [refreshToken]);

  const { editFiles } = projectCapabilities(projectId);
  const { expanded } = current;
  // biome-ignore lint/correctness/useExhaustiveDependencies: other folders are another question.
  useEffect(
    () => keepAsking(() => refreshAll(true), editFiles ? POLL_MS : CLOUD_POLL_MS),
    [refreshAll, editFiles, expanded],
  );

  return useMemo(
    () => ({
      tree: current,
      refresh,
      toggle: (folder) => {
        if (!latest.current.expanded.has(folder)) reveal([folder]);
        else
          change((before) => ({ ...before, expanded: withMember(before.expanded, folder, false) }));
      },
      forget: (isGone) =>
        change((before) => ({
          ...before,
          expanded: new Set([...before.expanded].filter((folder) => !isGone(folder))),
        })),
    }),
    [current, refresh, reveal, change],
  );
}
