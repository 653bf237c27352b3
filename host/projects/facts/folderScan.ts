import { open, readFile, stat } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { beijingDateOf } from '../../../shared/calendar';
import { mapWithConcurrency } from '../../../shared/concurrency';
import { classifyProjectFile, type ProjectFileKind } from '../../../shared/wordCounts';
import { decodeDocument } from '../../workspace/documents';
import { mayHoldDocuments, readEntries } from '../../workspace/folderEntries';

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
  readonly relativePath: string;
  readonly absolutePath: string;
  readonly name: string;
  readonly kind: ProjectFileKind;
  readonly modifiedAt: number;
  /** The calendar day of the last change. */
  readonly date: string;
}

const isScannedFile = (name: string) =>
  !name.startsWith('.') && !BINARY_EXTENSIONS.has(extname(name).toLowerCase());

/** Every document of the project, depth first. What cannot be read is passed by. */
export async function scanProjectFolder(folderPath: string, prefix = ''): Promise<ScannedFile[]> {
  const entries = await readEntries(join(folderPath, prefix)).catch(() => []);
  const found = await mapWithConcurrency(entries, MAX_READ_CONCURRENCY, async (entry) => {
    const relativePath = prefix ? `${prefix}/${entry.name}` : entry.name;
    if (entry.isFolder) {
      return mayHoldDocuments(entry.name) ? scanProjectFolder(folderPath, relativePath) : [];
    }
    if (!entry.isFile || !isScannedFile(entry.name)) return [];
    const absolutePath = join(folderPath, relativePath);
    const file = await stat(absolutePath).catch(() => undefined);
    if (!file) return [];
    return [
      {
        relativePath,
        absolutePath,
        name: entry.name,
        kind: classifyProjectFile(relativePath),
        modifiedAt: file.mtimeMs,
        date: beijingDateOf(file.mtimeMs),
      },
    ];
  });
  return found.flat();
}

async function readBeginning(path: string, maxBytes: number): Promise<Buffer> {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(maxBytes), 0, maxBytes, 0);
    return buffer.subarray(0, bytesRead);
  } finally {
    await file.close();
  }
}

/** The text of a file, or of its beginning; null when it is none, or cannot be read. */
export async function readTextFile(path: string, maxBytes?: number): Promise<string | null> {
  try {
    const bytes = await (maxBytes === undefined ? readFile(path) : readBeginning(path, maxBytes));
    return bytes.subarray(0, 8000).includes(0) ? null : decodeDocument(bytes);
  } catch {
    return null;
  }
}
