import { join } from 'node:path';
import { isRecord, textOf } from '../../../shared/jsonValues';
import type { ProjectScene } from '../../../shared/records/project';
import { readJsonFile } from '../../disk/jsonFiles';
import { possibleName } from '../../disk/possibleName';
import { type PackedEntry, UnsafeArchiveError, unpackZip } from '../../packages/unpackZip';

/** The package holds more than may come down. */
export class PackageLimitError extends Error {}

/** The package cannot be meant well, or is none. */
export class InvalidPackageError extends Error {}

const MEGABYTE = 1024 * 1024;
const MOST_FILES = 1003;
const MOST_PER_FILE = 2 * MEGABYTE;
const MOST_IN_ALL = 64 * MEGABYTE;

export interface CloudPackage {
  readonly folder: string;
  /** Below `folder`. */
  readonly files: readonly string[];
  /** The work's own name, when the package tells it. */
  readonly name: string | undefined;
  readonly scene: ProjectScene;
}

/** What Windows makes of such a name is another file or a device. */
const FOREIGN_TO_WINDOWS = /[. ](?:\/|$)|(?:^|\/)(?:con|prn|aux|nul|com\d|lpt\d)(?:[./]|$)/i;

export const canBeNamed = (path: string, platform: NodeJS.Platform): boolean =>
  platform !== 'win32' || !FOREIGN_TO_WINDOWS.test(path);

/** Asked before anything is written. An entry that then holds more than it says is refused as damaged. */
function createCheck() {
  const files: string[] = [];
  let bytes = 0;
  const assertSafeEntry = ({ path, isFolder, size }: PackedEntry): boolean => {
    if (!canBeNamed(path, process.platform)) throw new InvalidPackageError(path);
    if (isFolder) return true;
    files.push(possibleName(path));
    bytes += size;
    if (files.length > MOST_FILES || size > MOST_PER_FILE || bytes > MOST_IN_ALL) {
      throw new PackageLimitError(path);
    }
    return true;
  };
  return { files, assertSafeEntry };
}

/** Unpacks a cloud project into a folder of its own, and tells what it is. */
export async function unpackCloudPackage(archive: string, folder: string): Promise<CloudPackage> {
  const { files, assertSafeEntry } = createCheck();
  await unpackZip(archive, folder, { accept: assertSafeEntry, placeOf: possibleName }).catch(
    (error) => {
      throw error instanceof UnsafeArchiveError
        ? new InvalidPackageError(error.path, { cause: error })
        : error;
    },
  );
  const manifest = await readJsonFile(join(folder, 'manifest.json'));
  if (!isRecord(manifest) || manifest.format !== 'inkloom-project') {
    throw new InvalidPackageError('manifest.json');
  }
  const { origin } = manifest;
  const record = await readJsonFile(join(folder, 'state', 'project.json'));
  return {
    folder,
    files,
    name: isRecord(origin) ? textOf(origin.projectName) : undefined,
    scene: isRecord(record) && record.scene === 'short-drama' ? 'short-drama' : 'novel',
  };
}
