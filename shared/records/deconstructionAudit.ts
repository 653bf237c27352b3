export type AuditStatus = 'pass' | 'warn' | 'fail';

export type AuditCheckKey =
  'structure' | 'anchorRange' | 'castCoverage' | 'degradationList' | 'manifest';

export interface AuditFinding {
  readonly check: AuditCheckKey;
  readonly severity: 'error' | 'warn';
  readonly kind: 'missing' | 'incomplete';
  /** Relative to the folder of the results. */
  readonly file: string;
  readonly message: string;
  readonly section?: string;
}

export interface AuditCheck {
  readonly key: AuditCheckKey;
  readonly label: string;
  readonly status: AuditStatus;
  /** How many things it looked at. */
  readonly inspected: number;
  readonly findings: readonly AuditFinding[];
}

/** What is wrong with the results of a run, as far as a machine can tell. */
export interface AuditReport {
  readonly versionDir: string;
  readonly checkedAt: string;
  readonly status: AuditStatus;
  /** From 0 to 1: the share of the expected files with nothing wrong. */
  readonly completion: number;
  readonly errorCount: number;
  readonly warnCount: number;
  readonly checks: readonly AuditCheck[];
}
