import { stat } from 'node:fs/promises';
import { posix } from 'node:path';
import { imageMimeType } from '../../shared/imageTypes';
import type { ProjectFileChange } from '../../shared/records/file';
import type { ProjectRecord } from '../../shared/records/project';
import type { GeneratedImageFile } from '../../shared/records/runEvent';
import { resolveProjectPath } from '../disk/projectPaths';

/** The pictures among the files that a run made or changed. One that has gone has no size. */
export async function generatedImageFiles(
  project: ProjectRecord,
  changes: readonly Pick<ProjectFileChange, 'action' | 'path'>[],
): Promise<GeneratedImageFile[]> {
  const images = changes.flatMap(({ action, path }) => {
    const mimeType = imageMimeType(path);
    return mimeType && action !== 'delete' ? { path, name: posix.basename(path), mimeType } : [];
  });
  return Promise.all(
    images.map(async (image) => {
      const file = await resolveProjectPath(project, image.path)
        .then((path) => stat(path))
        .catch(() => undefined);
      return file ? { ...image, sizeBytes: file.size } : image;
    }),
  );
}
