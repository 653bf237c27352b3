import type { Findings, Results } from './results';

const NUMBER = '0*(\\d{1,4})';
const RANGE = new RegExp(
  `(?<![A-Za-z0-9_])ch${NUMBER}\\s*[-–~—]\\s*${NUMBER}(?![A-Za-z0-9_])`,
  'gi',
);
const SINGLE = new RegExp(`(?<![A-Za-z0-9_])ch${NUMBER}(?![A-Za-z0-9_])`, 'gi');

/** The chapters that a text names, such as "ch012" or "ch001–030". */
export function anchorsIn(text: string): number[] {
  const ranges = [...text.matchAll(RANGE)].flatMap(([, from, to]) => [Number(from), Number(to)]);
  const singles = [...text.replace(RANGE, ' ').matchAll(SINGLE)].map(([, number]) =>
    Number(number),
  );
  return [...new Set([...ranges, ...singles])].sort((a, b) => a - b);
}

/** Whether the results speak only of chapters that the run has read. */
export function checkAnchors({ texts, flags }: Pick<Results, 'texts' | 'flags'>): Findings {
  const covered = flags.flatMap(({ chaptersCovered }) => chaptersCovered ?? []);
  if (covered.length === 0) {
    const message = '没有批次记录，暂时无法核对章号范围';
    const finding = {
      severity: 'warn',
      kind: 'incomplete',
      file: '_temp/batches',
      message,
    } as const;
    return { inspected: 0, findings: [finding] };
  }
  const from = Math.min(...covered.map((range) => range.from));
  const to = Math.max(...covered.map((range) => range.to));
  const anchored = [...texts]
    .map(([file, text]) => ({ file, anchors: anchorsIn(text) }))
    .filter(({ anchors }) => anchors.length > 0);
  return {
    inspected: anchored.length,
    findings: anchored.flatMap(({ file, anchors }) => {
      const outside = anchors.filter((number) => number < from || number > to);
      if (outside.length === 0) return [];
      const names = outside.map((number) => `ch${String(number).padStart(3, '0')}`).join('、');
      const message = `章号超出本次范围（ch${from}–ch${to}）：${names}`;
      return [{ severity: 'error', kind: 'incomplete', file, message }];
    }),
  };
}
