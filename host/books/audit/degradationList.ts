import { boldLineOf, cellsOf, isSeparator, normalPath } from './markdown';
import { type Findings, MANIFEST_FILE, type Results } from './results';

const TITLE = '降级与待扩展';
const KINDS: ReadonlySet<string> = new Set(['degraded', 'pending']);
const CARRIERS = ['索引.md', 'CHANGELOG.md'];

interface Gap {
  readonly targetFile: string;
  readonly kind: string;
}

const gapKey = ({ targetFile, kind }: Gap) => `${targetFile}|${kind}`;

/** The text below the heading of the list, up to the next heading. */
function listIn(text: string): string[] | undefined {
  const lines = text.split('\n');
  const isBoundary = (line: string) => /^#{2,4}\s/.test(line) || boldLineOf(line) !== undefined;
  const start = lines.findIndex((line) => isBoundary(line) && line.includes(TITLE));
  if (start < 0) return undefined;
  const end = lines.findIndex((line, index) => index > start && isBoundary(line));
  return lines.slice(start + 1, end < 0 ? undefined : end);
}

function readRow(line: string): Gap | undefined {
  const cells = cellsOf(line);
  if (!cells || cells.length < 2 || isSeparator(cells)) return undefined;
  const kind = cells.find((cell) => KINDS.has(cell));
  const first = (cells[0] ?? '').replaceAll('**', '');
  const named = /`([^`]+)`/.exec(first)?.[1] ?? first.replace(/[（(][^（()）]*[)）]/g, '');
  const targetFile = normalPath(named);
  return kind && targetFile ? { targetFile, kind } : undefined;
}

/** "剧情库/*" speaks of all files of a folder. */
const isSummary = ({ targetFile }: Gap) => targetFile.includes('*');

const coversAsSummary = (row: Gap, gap: Gap): boolean => {
  const beginning = row.targetFile.split('*')[0];
  return (
    Boolean(beginning) && row.kind === gap.kind && gap.targetFile.startsWith(beginning as string)
  );
};

/** Whether what is unfinished stands in both lists that an author reads, and nothing else does. */
export function checkDegradationList({
  manifest,
  texts,
}: Pick<Results, 'manifest' | 'texts'>): Findings {
  const gaps = manifest?.gaps ?? [];
  // An empty list says that nothing was left open.
  if (!Array.isArray(manifest?.fields.gaps)) {
    const message = '没有「降级与待扩展」记录，暂时无法核对';
    const finding = { severity: 'warn', kind: 'incomplete', file: MANIFEST_FILE, message } as const;
    return { inspected: 0, findings: [finding] };
  }
  const known = new Set(gaps.map(gapKey));
  const findings = CARRIERS.flatMap((file): Findings['findings'][number][] => {
    const list = listIn(texts.get(file) ?? '');
    if (!list) {
      return [{ severity: 'error', kind: 'missing', file, message: `缺少「${TITLE}」部分` }];
    }
    const rows = list.flatMap((line) => readRow(line) ?? []);
    const summaries = rows.filter(isSummary);
    const named = new Set(rows.map(gapKey));
    const flaw = { kind: 'incomplete', file } as const;
    return [
      ...gaps
        .filter(({ targetFile, kind }) => targetFile && kind)
        .filter(
          (gap) => !named.has(gapKey(gap)) && !summaries.some((row) => coversAsSummary(row, gap)),
        )
        .map(({ targetFile, section }) => ({
          ...flaw,
          severity: 'error' as const,
          message: `没写进清单的未完成项：${targetFile}`,
          ...(section && { section }),
        })),
      ...rows
        .filter((row) => !isSummary(row) && !known.has(gapKey(row)))
        .map(({ targetFile }) => ({
          ...flaw,
          severity: 'error' as const,
          message: `清单里没有这一项：${targetFile}`,
        })),
      ...summaries.map(({ targetFile }) => ({
        ...flaw,
        severity: 'warn' as const,
        message: `用了概述写法「${targetFile}」，没有逐条列出`,
      })),
    ];
  });
  return { inspected: gaps.length, findings };
}
