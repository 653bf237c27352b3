import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { AccountUser, DiagnosticReceipt, UserPreference } from '../shared/records/account';
import type { CreditLedgerEntry } from '../shared/records/credits';
import type { RunMessageSnapshot } from '../shared/records/run';
import type { CompanionChat } from './companion';

/** One run of the agent, as far as the service sees it. */
export interface ServiceRun extends RunMessageSnapshot {
  readonly runId: string;
  readonly startedAt: string;
  tokens: number;
  images: number;
  /** What the ledger holds for it already; the rest is reserved. */
  chargedPoints: number;
}

export interface Account {
  /** Tells the accounts of one machine apart; the author's own has the empty name. */
  readonly name: string;
  user: AccountUser;
  readonly preferences: Record<string, UserPreference>;
  /** Oldest first. */
  readonly ledger: CreditLedgerEntry[];
  readonly runs: ServiceRun[];
  readonly reports: Record<string, DiagnosticReceipt>;
  /** Whose code the author has entered, and whether that has paid out. */
  invitation?: { readonly inviterId: string; readonly boundAt: string; isCompleted: boolean };
  /** The author wants no more reminders to invite friends. */
  isInvitationMuted?: boolean;
  /** To a machine that had none; it happens once. */
  hasTakenWorks?: boolean;
  companion?: CompanionChat;
}

export interface StoredSession {
  /** Of the token: whoever reads this file cannot sign in with it. */
  readonly digest: string;
  readonly userId: string;
  expiresAt: string;
}

export interface ServiceState {
  readonly accounts: Account[];
  sessions: StoredSession[];
  /** Of the usage events that have arrived. */
  eventIds?: readonly string[];
}

export interface Store {
  readonly state: ServiceState;
  /** Returns once the state is on the disk, so that an answer never promises more than is kept. */
  readonly save: () => void;
}

function readState(path: string): ServiceState {
  let text: string;
  try {
    text = readFileSync(path, 'utf8');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    return { accounts: [], sessions: [] };
  }
  try {
    return JSON.parse(text);
  } catch {
    renameSync(path, `${path}.damaged`);
    return { accounts: [], sessions: [] };
  }
}

const RUN_CATEGORIES = ['conversation', 'image_generation'];

/** What a run has cost, beside what was granted and whatever else was paid. */
export const isRunCharge = ({ category }: CreditLedgerEntry): boolean =>
  RUN_CATEGORIES.includes(category);

/**
 * The whole state is written at every change: years of work must not make that slow. Runs alone are many;
 * what was granted once must not be granted again.
 */
const MAX_HISTORY = 5000;

export function openStore(folder: string): Store {
  const path = join(folder, 'state.json');
  const state = readState(path);
  for (const { ledger, runs } of state.accounts) {
    const forgotten = new Set(ledger.filter(isRunCharge).slice(0, -MAX_HISTORY));
    ledger.splice(0, ledger.length, ...ledger.filter((entry) => !forgotten.has(entry)));
    runs.splice(0, runs.length - MAX_HISTORY);
  }
  mkdirSync(folder, { recursive: true });
  const save = () => {
    writeFileSync(`${path}.tmp`, JSON.stringify(state), { mode: 0o600 });
    renameSync(`${path}.tmp`, path);
  };
  return { state, save };
}
