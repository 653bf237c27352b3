import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { isRecord } from '../../shared/jsonValues';
import type { BookLedger } from '../../shared/records/bookLedger';
import { readJsonFile } from '../disk/jsonFiles';
import { replaceFile } from '../disk/replaceFile';
import { toDocument } from './writeFailures';

export const LEDGER_FILE_NAME = '拆书总控.json';

export const ledgerPath = (bookRoot: string): string => join(bookRoot, LEDGER_FILE_NAME);

export async function readLedger(bookRoot: string): Promise<BookLedger | null> {
  const ledger = await readJsonFile(ledgerPath(bookRoot));
  return isRecord(ledger) && isRecord(ledger.source) && isRecord(ledger.deconstruction)
    ? (ledger as unknown as BookLedger)
    : null;
}

export async function writeLedger(bookRoot: string, ledger: BookLedger): Promise<void> {
  const path = ledgerPath(bookRoot);
  await replaceFile(path, toDocument(ledger), { temporary: `${path}.${randomUUID()}.tmp` });
}
