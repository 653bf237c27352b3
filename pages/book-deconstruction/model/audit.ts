import { normalizeRelativePath } from '../../../shared/paths';
import type { AuditFinding, AuditReport } from '../../../shared/records/deconstructionAudit';

/** What is wrong with one module of the results. */
export interface AuditGroup {
  readonly name: string;
  /** Nothing of it is there; else it is there with faults. */
  readonly isMissing: boolean;
  readonly findings: readonly Pick<AuditFinding, 'file' | 'message'>[];
}

const FOLDER_NAMES = new Map([
  ['_meta', '产物清单'],
  ['_temp', '批次记录'],
]);

function auditModuleName(file: string): string {
  const path = normalizeRelativePath(file);
  const [folder = '', ...rest] = path.split('/');
  const name = rest.length > 0 ? folder : path.replace(/\.(md|json)$/i, '');
  return FOLDER_NAMES.get(name) ?? name;
}

/** Errors first; the modules in the order in which they are first named. */
export function groupAuditFindings({ checks }: AuditReport): readonly AuditGroup[] {
  const findings = checks.flatMap((check) => check.findings);
  const groups = new Map<string, AuditGroup>();
  for (const severity of ['error', 'warn']) {
    for (const { file, kind, message } of findings.filter((one) => one.severity === severity)) {
      const name = auditModuleName(file);
      const { isMissing = true, findings: before = [] } = groups.get(name) ?? {};
      const isTold = before.some((one) => one.file === file && one.message === message);
      groups.set(name, {
        name,
        isMissing: isMissing && kind === 'missing',
        findings: isTold ? before : [...before, { file, message }],
      });
    }
  }
  return [...groups.values()];
}
