import { type Findings, MANIFEST_FILE, type Results } from './results';

const REQUIRED = ['schemaVersion', 'skillVersion', 'generatedAt'];
const STATUSES: readonly unknown[] = ['filled', 'partial', 'degraded', undefined, null, ''];

/** Whether the folder holds what the agent says that it has written. */
export function checkManifest({ manifest, texts }: Pick<Results, 'manifest' | 'texts'>): Findings {
  if (!manifest) {
    const message = '缺少产物清单文件';
    const finding = { severity: 'error', kind: 'missing', file: MANIFEST_FILE, message } as const;
    return { inspected: 0, findings: [finding] };
  }
  const { fields, templates } = manifest;
  const wrongList = (message: string, section?: string) =>
    ({
      severity: 'error',
      kind: 'incomplete',
      file: MANIFEST_FILE,
      message,
      ...(section && { section }),
    }) as const;
  const declared = new Set(templates.map(({ targetFile }) => targetFile));
  const findings: Findings['findings'][number][] = REQUIRED.filter(
    (name) => (fields[name] ?? '') === '',
  ).map((name) => wrongList(`产物清单缺少必要信息：${name}`));
  for (const { targetFile: file, status, isThere } of templates) {
    if (!file) {
      findings.push(wrongList('产物清单里有一条没写对应文件'));
      continue;
    }
    if (!STATUSES.includes(status)) {
      findings.push(wrongList(`产物清单里有一条状态不合法：${status}`, file));
    }
    const isDegraded = status === 'degraded';
    if (!isThere && !isDegraded) {
      findings.push({ severity: 'error', kind: 'missing', file, message: '这个文件没有产出' });
    } else if (isThere && isDegraded) {
      const message = '标了「未完成」，其实已经产出';
      findings.push({ severity: 'warn', kind: 'incomplete', file, message });
    }
  }
  for (const file of texts.keys()) {
    if (declared.has(file)) continue;
    const message = '这个文件没有登记进产物清单';
    findings.push({ severity: 'warn', kind: 'incomplete', file, message });
  }
  return { inspected: templates.length, findings };
}
