import { basename } from 'node:path';
import type {
  AuditCheck,
  AuditCheckKey,
  AuditReport,
  AuditStatus,
} from '../../../shared/records/deconstructionAudit';
import { checkAnchors } from './anchorRange';
import { checkCast } from './castCoverage';
import { checkDegradationList } from './degradationList';
import { checkManifest } from './manifest';
import { type Findings, type Results, readResults } from './results';
import { checkStructure } from './structure';
import { readTemplateIndex } from './templates';

const MAX_FINDINGS_PER_CHECK = 12;
const AUDIT_COMPLETION_TARGET = 0.8;

function toCheck(key: AuditCheckKey, label: string, { inspected, findings }: Findings): AuditCheck {
  const has = (severity: 'error' | 'warn') =>
    findings.some((finding) => finding.severity === severity);
  const kept = findings.slice(0, MAX_FINDINGS_PER_CHECK);
  return {
    key,
    label,
    status: has('error') ? 'fail' : has('warn') ? 'warn' : 'pass',
    inspected,
    findings: kept.map((finding) => ({ check: key, ...finding })),
  };
}

/** The share of the files that were expected, or came unasked, with nothing wrong. */
function completionOf({ files, manifest }: Results, flawed: ReadonlySet<string>): number {
  const declared = manifest?.templates.flatMap(({ targetFile }) => targetFile || []) ?? [];
  const expected = new Set([...files, ...declared, ...flawed]);
  return expected.size === 0 ? 0 : (expected.size - flawed.size) / expected.size;
}

function judge({ files }: Results, completion: number): AuditStatus {
  if (files.length === 0) return 'fail';
  return completion > AUDIT_COMPLETION_TARGET ? 'pass' : 'warn';
}

/** Looks for what is wrong with the results of a run, as far as a machine can tell. */
export async function auditVersionDir(folder: string, templates: string): Promise<AuditReport> {
  const [results, index] = await Promise.all([readResults(folder), readTemplateIndex(templates)]);
  const checks = [
    toCheck('structure', '结构命中', checkStructure(results, index)),
    toCheck('anchorRange', '锚点区间', checkAnchors(results)),
    toCheck('castCoverage', '角色覆盖', checkCast(results)),
    toCheck('degradationList', '降级清单', checkDegradationList(results)),
    toCheck('manifest', '模板留痕', checkManifest(results)),
  ];
  const findings = checks.flatMap((check) => check.findings);
  const completion = completionOf(results, new Set(findings.map(({ file }) => file)));
  const count = (severity: string) =>
    findings.filter((finding) => finding.severity === severity).length;
  return {
    versionDir: basename(folder),
    checkedAt: new Date().toISOString(),
    status: judge(results, completion),
    completion,
    errorCount: count('error'),
    warnCount: count('warn'),
    checks,
  };
}
