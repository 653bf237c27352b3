import { useEffect, useMemo } from 'react';
import { defaultChapterIndex, manuscriptSourcePath } from '../../../lib/manuscript';
import { isVolumeFolder } from '../../../shared/wordCounts';
import { bridge } from '../../bridge/bridge';
import { useProjectSiteStore } from '../../stores/projectSiteStore';
import { type DeskChapter, deskChapters } from './deskRules';

const site = () => useProjectSiteStore.getState();

/** The files of the manuscript's folder, and of the volumes that many authors keep at the top. */
async function listManuscript(projectId: string, folder: string) {
  const top = await bridge.listFiles(projectId);
  const volumes = top.filter(({ kind, name }) => kind === 'directory' && isVolumeFolder(name));
  const others = volumes.filter(({ path }) => !`${folder}/`.startsWith(`${path}/`));
  const lists = await Promise.all(
    [folder, ...others.map(({ path }) => path)].map((path) =>
      bridge.listFiles(projectId, path, false, true),
    ),
  );
  return [...top, ...lists.flat()];
}

/** Lists the chapters whenever nobody knows those of this project, or they may have changed. */
function useChapterList(folder: string): void {
  const projectId = useProjectSiteStore((store) => store.projectId);
  const listedId = useProjectSiteStore((store) => store.manuscriptEntriesProjectId);
  useEffect(() => {
    if (!projectId || listedId === projectId) return;
    let isWanted = true;
    site().setManuscriptEntriesPhase('loading');
    listManuscript(projectId, folder).then(
      (entries) => isWanted && site().setManuscriptEntries(projectId, entries),
      () => isWanted && site().setManuscriptEntriesPhase('error'),
    );
    return () => {
      isWanted = false;
    };
  }, [projectId, listedId, folder]);
}

/** Reads the chapter that is open. What was read before stands until then. */
function useChapterText(): void {
  const projectId = useProjectSiteStore((store) => store.projectId);
  const path = useProjectSiteStore((store) => store.manuscriptActivePath);
  const isRead = useProjectSiteStore(
    (store) => store.manuscriptContentPath === path && !store.isManuscriptContentOld,
  );
  useEffect(() => {
    if (!projectId || !path) return;
    if (isRead) {
      // Another chapter may have been opened in between, and not been readable.
      site().setManuscriptContentPhase('ready');
      return;
    }
    let isWanted = true;
    site().setManuscriptContentPhase('loading');
    bridge.readFile(projectId, path).then(
      ({ content }) => isWanted && site().setManuscriptContent(path, content),
      () => isWanted && site().setManuscriptContentPhase('error'),
    );
    return () => {
      isWanted = false;
    };
  }, [projectId, path, isRead]);
}

/** The chapters of the work, of which one is always open: at first the last one. */
export function useManuscript(): {
  readonly chapters: readonly DeskChapter[];
  readonly active: DeskChapter | undefined;
} {
  const folder = useProjectSiteStore(({ sceneDefinition }) =>
    manuscriptSourcePath(sceneDefinition),
  );
  const entries = useProjectSiteStore((store) => store.manuscriptEntries);
  const activePath = useProjectSiteStore((store) => store.manuscriptActivePath);
  const chapters = useMemo(() => deskChapters(entries, folder), [entries, folder]);
  const active = chapters.find(({ path }) => path === activePath);

  // The author may have written in another tab since the desk was last open.
  useEffect(() => site().outdateManuscript(), []);
  useChapterList(folder);
  useChapterText();
  useEffect(() => {
    const last = chapters[defaultChapterIndex(chapters.length)];
    if (last && !active) site().setManuscriptActivePath(last.path);
  }, [chapters, active]);
  return { chapters, active };
}
