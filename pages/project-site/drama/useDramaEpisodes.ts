import { useMemo } from 'react';
import { mapWithConcurrency } from '../../../shared/concurrency';
import type { DramaFile } from '../../../shared/dramaRoles';
import type { ProjectFileEntry } from '../../../shared/records/file';
import { bridge } from '../../bridge/bridge';
import { useProjectSiteStore } from '../../stores/projectSiteStore';
import { useReading } from '../../stores/useReading';
import { findEpisodes, groupDramaFiles } from './episodes';

const READ_AT_ONCE = 8;

/** The episodes of the shown drama, read anew with its figures. */
export function useDramaEpisodes() {
  const projectId = useProjectSiteStore((site) => site.projectId);
  const generatedAt = useProjectSiteStore(({ facts }) => facts?.generatedAt);
  const roles = useProjectSiteStore(({ facts }) => facts?.drama?.roles);
  const { phase, value: entries } = useReading<readonly ProjectFileEntry[]>(
    () => bridge.listFiles(projectId ?? '', '', false, true),
    projectId,
    generatedAt,
  );
  const files = useMemo(() => groupDramaFiles(entries ?? [], roles), [entries, roles]);
  const episodes = useMemo(() => findEpisodes(files), [files]);
  return { projectId, phase, files, episodes };
}

/** The text of one of its files, read anew whenever the files are listed anew. */
export function useDramaText(file: DramaFile | undefined, listing: unknown) {
  const projectId = useProjectSiteStore((site) => site.projectId);
  const subject = file && projectId !== null ? `${projectId}/${file.path}` : null;
  const read = async () => (await bridge.readFile(projectId ?? '', file?.path ?? '')).content;
  return useReading(read, subject, listing);
}

/** Every text by its path, but for those that cannot be read. */
export async function readDramaTexts(
  projectId: string,
  files: readonly DramaFile[],
): Promise<ReadonlyMap<string, string>> {
  const texts = await mapWithConcurrency(files, READ_AT_ONCE, ({ path }) =>
    bridge.readFile(projectId, path).then(
      ({ content }) => [[path, content] as const],
      () => [],
    ),
  );
  return new Map(texts.flat());
}
