import { createHash } from 'node:crypto';
import { closeSync, openSync, readSync } from 'node:fs';
import { join } from 'node:path';
import { parentPort } from 'node:worker_threads';
import type { ProjectSearchHit } from '../../shared/records/file';
import { isText, MAX_EDITABLE_BYTES } from './documents';

export interface FileDigest {
  /** SHA-256 of all bytes. */
  readonly hash: string;
  readonly size: number;
  /**
   * The text in UTF-8, only when it is not too long and can be written back without loss. As bytes
   * it stays out of the way of the host's memory management, which would hold up the windows.
   */
  readonly text?: Uint8Array<ArrayBuffer>;
}

interface DigestJob {
  readonly kind: 'digest';
  readonly folder: string;
  readonly paths: readonly string[];
  /** Digests of earlier: a file that still has its own needs no text. */
  readonly known: readonly (string | undefined)[];
}

interface SearchJob {
  readonly kind: 'search';
  readonly folder: string;
  readonly paths: readonly string[];
  readonly query: string;
}

export type BulkJob = DigestJob | SearchJob;

const MAX_KEPT_BYTES = 256 * 1024;
const PREVIEW_LENGTH = 180;

/** Holds one file after the other: room for what an editor opens, and one byte to tell more. */
const page = Buffer.allocUnsafe(MAX_EDITABLE_BYTES + 1);

/** None for what cannot be read, such as a file that went away meanwhile. */
function withFile<T>(path: string, read: (file: number) => T): T | undefined {
  try {
    const file = openSync(path, 'r');
    try {
      return read(file);
    } finally {
      closeSync(file);
    }
  } catch {
    return undefined;
  }
}

const digestFile = (path: string, known: string | undefined): FileDigest | undefined =>
  withFile(path, (file) => {
    const digest = createHash('sha256');
    let size = 0;
    let length: number;
    do {
      length = readSync(file, page);
      digest.update(page.subarray(0, length));
      size += length;
    } while (length === page.length);
    const hash = digest.digest('hex');
    const bytes = page.subarray(0, size);
    const isKept = hash !== known && size <= MAX_KEPT_BYTES && isText(bytes);
    return { hash, size, text: isKept ? new Uint8Array(bytes) : undefined };
  });

const searchFile = (folder: string, path: string, query: string): ProjectSearchHit[] =>
  withFile(join(folder, path), (file) => {
    const bytes = page.subarray(0, readSync(file, page));
    if (bytes.length > MAX_EDITABLE_BYTES) return [];
    // Chinese knows no case, so that most searches need not decode what they pass.
    const hasCase = query !== query.toUpperCase();
    if (!hasCase && !bytes.includes(query)) return [];
    const text = bytes.toString();
    if (hasCase && !text.toLowerCase().includes(query)) return [];
    return text
      .split('\n')
      .flatMap((line, index) =>
        line.toLowerCase().includes(query)
          ? [{ path, line: index + 1, preview: line.trim().slice(0, PREVIEW_LENGTH) }]
          : [],
      );
  }) ?? [];

const digestFiles = ({ folder, paths, known }: DigestJob): (FileDigest | undefined)[] =>
  paths.map((path, index) => digestFile(join(folder, path), known[index]));

const searchFiles = ({ folder, paths, query }: SearchJob): ProjectSearchHit[] =>
  paths.flatMap((path) => searchFile(folder, path, query));

export type BulkAnswer<J extends BulkJob> = ReturnType<
  J extends DigestJob ? typeof digestFiles : typeof searchFiles
>;

parentPort?.on('message', (job: BulkJob) => {
  if (job.kind === 'search') return parentPort?.postMessage(searchFiles(job));
  const digests = digestFiles(job);
  const texts = digests.flatMap((digest) => digest?.text?.buffer ?? []);
  parentPort?.postMessage(digests, texts);
});
