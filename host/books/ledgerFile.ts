import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { isRecord, listOf } from '../../shared/jsonValues';
import type { BookLedger, LedgerSourceFile } from '../../shared/records/bookLedger';
import { readJsonFile } from '../disk/jsonFiles';
import { replaceFile } from '../disk/replaceFile';
import { findSources } from './sourcePaths';
import { toDocument } from './writeFailures';

export const LEDGER_FILE_NAME = '拆书总控.json';

export const ledgerPath = (bookRoot: string): string => join(bookRoot, LEDGER_FILE_NAME);

export async function readLedger(bookRoot: string): Promise<BookLedger | null> {
  const stored = await readJsonFile(ledgerPath(bookRoot));
  if (!isRecord(stored) || !isRecord(stored.source) || !isRecord(stored.deconstruction))
    return null;
  const placeOf = await findSources(bookRoot);
  const files = (listOf(stored.source.files) as LedgerSourceFile[]).map((file) =>
    file.filePath ? { ...file, filePath: placeOf(file.filePath) } : file,
  );
  return { ...stored, source: { ...stored.source, files } } as unknown as BookLedger;
}

export async function writeLedger(bookRoot: string, ledger: BookLedger): Promise<void> {
  const path = ledgerPath(bookRoot);
  await replaceFile(path, toDocument(ledger), { temporary: `${path}.${randomUUID()}.tmp` });
}
