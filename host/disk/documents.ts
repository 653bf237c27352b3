import { isUtf8 } from 'node:buffer';
import { writeFile } from 'node:fs/promises';
import { inTurn } from '../../shared/inTurn';

const FORM = /^\.inkloom-[0-9a-f-]{36}\.tmp$/;

/** Whether a name belongs to a document that is just being written, or that a crash left behind. */
export const isUnfinishedDocument = (name: string): boolean => FORM.test(name);

/** By so many bytes a document is told from a film. */
export const HEAD_BYTES = 8000;

/** Whether bytes are text that can be read and written back without loss; pictures hold zeros. */
export const isText = (bytes: Uint8Array): boolean =>
  !bytes.subarray(0, HEAD_BYTES).includes(0) && isUtf8(bytes);

/** The same of a part of a long text, which may begin and end in the middle of a character. */
export function isPieceOfText(bytes: Uint8Array): boolean {
  const begin = bytes.findIndex((byte) => (byte & 0xc0) !== 0x80);
  const ends = [0, 1, 2, 3].map((cut) => bytes.length - cut);
  return begin >= 0 && begin < 4 && ends.some((end) => isText(bytes.subarray(begin, end)));
}

/** Tells UTF-8 with a few broken bytes, whose Chinese can still be read, from another encoding. */
function isMostlyReadable(text: string): boolean {
  const beginning = text.slice(0, 10_000);
  const broken = beginning.split('\uFFFD').length - 1;
  return (beginning.match(/[^\0-\x7f]/g) ?? []).length > broken * 2;
}

/** The marks by which old editors of Windows begin what they call Unicode. */
function utf16Of(bytes: Uint8Array): 'utf-16le' | 'utf-16be' | undefined {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return 'utf-16le';
  return bytes[0] === 0xfe && bytes[1] === 0xff ? 'utf-16be' : undefined;
}

/** Whether a file that begins so says anything, in whichever encoding. */
export const isReadable = (head: Uint8Array): boolean =>
  !head.subarray(0, HEAD_BYTES).includes(0) || utf16Of(head) !== undefined;

/** What a document says. Old manuscripts come from editors that wrote Chinese in the system's own encoding. */
export function decodeDocument(bytes: Buffer): string {
  const text = bytes.toString();
  if (isUtf8(bytes)) return text;
  const utf16 = utf16Of(bytes);
  if (utf16) return new TextDecoder(utf16).decode(bytes);
  return isMostlyReadable(text) ? text : new TextDecoder('gb18030').decode(bytes);
}

/** The log of a work, packed into the author's folder; also while it is being written. */
export const isLogArchive = (name: string): boolean => /^\.?项目日志-.*\.(?:zip|tmp)$/s.test(name);

/**
 * Saves of an editor, reverts and deletions in one project come one after another, in the order in
 * which they were asked for.
 */
export const changingDocuments = <T>(projectId: string, change: () => Promise<T>): Promise<T> =>
  inTurn(`documents of ${projectId}`, change);

/** So do copies, on their own: no save has to wait for a folder of pictures. */
export const copyingFiles = <T>(projectId: string, copy: () => Promise<T>): Promise<T> =>
  inTurn(`copies into ${projectId}`, copy);

/** Writes a document only where there is none. */
export async function writeMissingDocument(path: string, text: string): Promise<void> {
  await writeFile(path, text, { flag: 'wx' }).catch((error) => {
    if (error.code !== 'EEXIST') throw error;
  });
}
