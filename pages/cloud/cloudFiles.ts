/*
 * Reads what a cloud project's current revision holds: folder listings, text, pictures, JSON
 * records and the archive. Reads by path first take a snapshot, pick its current revision and
 * address the file by project, revision and path together; text then goes through `cloudRequest`
 * and bytes through `cloudFileRequest`. Records are ordinary artifacts below `.inkloom/`, which
 * listings leave out but `readRecord` looks up by name.
 */
import { baseName } from '../../shared/paths';
import type { ProjectDomain } from '../../shared/records/archive';
import type { ProjectFileEntry } from '../../shared/records/file';
import { type CloudRevision, currentRevision } from './cloudRecords';
import { cloudFileRequest, cloudRequest } from './cloudRequests';
import { readSnapshot, resolveCloudId } from './cloudSnapshots';

/** Records about the work: they are read, and never listed. */
const isHidden = (path: string) => path.startsWith('.inkloom/');

/** What lies in a folder of a revision, or everything below it. */
export function listRevision(
  artifacts: CloudRevision['artifacts'],
  folder: string,
  recursive: boolean,
): ProjectFileEntry[] {
  // An empty folder keeps the prefix empty, so that each path matches. Otherwise `a` and `a/` both
  // become `a/`, and the closing slash keeps `ab/x.md` out of folder `a`.
  const prefix = folder && `${folder.replace(/\/$/, '')}/`;
  const entries = new Map<string, ProjectFileEntry>();
  for (const { path, bytes } of artifacts) {
    if (!path.startsWith(prefix) || isHidden(path)) continue;
    // For folder `a` and path `a/b/c.md`, `first` is `b` and `below` is `['c.md']`: a flat listing
    // gets the directory `a/b`, a recursive one the file itself.
    const [first = '', ...below] = path.slice(prefix.length).split('/');
    const isFile = recursive || below.length === 0;
    const place = isFile ? path : prefix + first;
    // Several files below one folder lead to the same place; the first makes its entry.
    if (entries.has(place)) continue;
    entries.set(place, {
      name: baseName(place),
      path: place,
      updatedAt: '',
      ...(isFile ? { kind: 'file', size: bytes } : { kind: 'directory' }),
    });
  }
  return [...entries.values()];
}

async function addressOf(projectId: string, path: string, rest: Readonly<Record<string, string>>) {
  const revision = currentRevision(await readSnapshot(projectId));
  if (!revision) throw new Error('项目尚无文件');
  const { id } = await resolveCloudId(projectId);
  const query = new URLSearchParams({ projectId: id, revisionId: revision.id, path, ...rest });
  return `/api/writing/artifacts?${query}`;
}

export async function readCloudFile(projectId: string, path: string): Promise<string | null> {
  const address = await addressOf(projectId, path, {});
  return (await cloudRequest<{ readonly content: string | null }>(address)).content;
}

/** The bytes of a file, to be shown as a picture or saved. */
export const fileBlob = async (projectId: string, path: string, isImage = false): Promise<Blob> =>
  cloudFileRequest(await addressOf(projectId, path, isImage ? { image: '1' } : { download: '1' }));

export async function readImage(projectId: string, path: string): Promise<string> {
  const blob = await fileBlob(projectId, path, true);
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(new Error('图片读取失败'));
    reader.readAsDataURL(blob);
  });
}

/** One of the records that the service keeps about a work; null where it has none yet. */
export async function readRecord<T>(projectId: string, name: string): Promise<T | null> {
  const path = `.inkloom/metrics/${name}.json`;
  const revision = currentRevision(await readSnapshot(projectId));
  // A record that the revision does not list is answered with null before its content is asked
  // for.
  if (!revision?.artifacts.some((artifact) => artifact.path === path)) return null;
  const content = await readCloudFile(projectId, path);
  // The file is listed, so null content is an error here and must not pass for "no record yet".
  if (content === null) throw new Error('云端档案不是文本文件');
  return JSON.parse(content) as T;
}

/** The archive of a work as the service keeps it. */
interface CloudProjectDomain
  extends Pick<ProjectDomain, 'schemaVersion' | 'updatedAt' | 'todos' | 'view' | 'cover'> {
  /**
   * The service keeps the profile beside the pages; `readDomain` puts it back into the archive,
   * and leaves the key out where there is none.
   */
  readonly pages: Omit<ProjectDomain['archive'], 'profile'>;
  readonly profile: ProjectDomain['archive']['profile'];
}

export async function readDomain(projectId: string): Promise<ProjectDomain | null> {
  const stored = await readRecord<CloudProjectDomain>(projectId, 'domain');
  if (!stored) return null;
  const { pages, profile, ...rest } = stored;
  return {
    ...rest,
    template: 'cloud',
    stale: false,
    archive: { ...pages, ...(profile && { profile }) },
    binding: { pages: {} },
  };
}
