import { extname } from 'node:path';
import { beijingDateOf } from '../../../shared/calendar';
import { baseName } from '../../../shared/paths';
import { classifyProjectFile, type ProjectFileKind } from '../../../shared/wordCounts';
import { decodeDocument } from '../../workspace/documents';
import { describeWorkFiles, listWorkFiles, readWorkFile } from '../../workspace/workFiles';

/** So many files are open at once, however large the folder is. */
export const MAX_READ_CONCURRENCY = 8;

const BINARY_EXTENSIONS: ReadonlySet<string> = new Set(
  `.png .jpg .jpeg .gif .webp .bmp .ico .icns .avif .svg .tif .tiff .heic .psd .ai .sketch
   .mp3 .wav .m4a .aac .flac .ogg .opus .mp4 .mov .avi .mkv .webm .wmv .flv .m4v
   .zip .rar .7z .gz .tar .bz2 .xz .pdf .doc .docx .xls .xlsx .ppt .pptx
   .exe .dll .so .dylib .bin .node .dat .db .sqlite .sqlite3 .woff .woff2 .ttf .otf .eot`.split(
    /\s+/,
  ),
);

export interface ScannedFile {
  readonly folder: string;
  readonly relativePath: string;
  readonly name: string;
  readonly kind: ProjectFileKind;
  readonly modifiedAt: number;
  /** The calendar day of the last change. */
  readonly date: string;
}

const isScannedFile = (name: string) =>
  !name.startsWith('.') && !BINARY_EXTENSIONS.has(extname(name).toLowerCase());

/** Every document of the project, depth first. What cannot be read is passed by. */
export async function scanProjectFolder(folder: string): Promise<ScannedFile[]> {
  const { paths } = await listWorkFiles(folder);
  const scanned = paths.filter((path) => isScannedFile(baseName(path)));
  const found = await describeWorkFiles(folder, scanned);
  return scanned.flatMap((relativePath, index) => {
    const details = found[index];
    if (!details) return [];
    const { mtimeMs } = details;
    return [
      {
        folder,
        relativePath,
        name: baseName(relativePath),
        kind: classifyProjectFile(relativePath),
        modifiedAt: mtimeMs,
        date: beijingDateOf(mtimeMs),
      },
    ];
  });
}

/** The text of a file, or of its beginning; null when it is none, or cannot be read. */
export async function readTextFile(
  folder: string,
  path: string,
  maxBytes?: number,
): Promise<string | null> {
  try {
    const bytes = await readWorkFile(folder, path, maxBytes);
    return bytes.subarray(0, 8000).includes(0) ? null : decodeDocument(bytes);
  } catch {
    return null;
  }
}
