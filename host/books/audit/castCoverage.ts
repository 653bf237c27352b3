import { cellsOf, isSeparator, withoutMarks } from './markdown';
import type { Findings, Results } from './results';

const ROSTER = '各卷出场角色对账表.md';

/** "众弟子" and "长老们" are nobody in particular. */
const isName = (text: string): boolean =>
  text.length >= 2 &&
  text.length <= 8 &&
  /[\u3400-\u9fffA-Za-z]/.test(text) &&
  !/^[众群诸各]|[们等]$/.test(text);

const namesIn = (cell: string): string[] =>
  cell
    .split(/[/、,，;；]/)
    .map((piece) => withoutMarks(piece.replace(/[（(].*/, '')).trim())
    .filter(isName);

/** Who takes part, by the tables in which the agent has noted the batches. */
export function participantsIn(archive: string): string[] {
  const names = new Set<string>();
  let column = -1;
  for (const line of archive.split('\n')) {
    const cells = cellsOf(line);
    if (!cells) {
      column = -1;
    } else if (column < 0) {
      column = cells.findIndex((cell) => cell.replaceAll('**', '').includes('参与角色'));
    } else if (cells.length > 1 && !isSeparator(cells)) {
      for (const name of namesIn(cells[column] ?? '')) names.add(name);
    }
  }
  return [...names];
}

/** Whether everybody who takes part is in the list of characters. */
export function checkCast({ archives, texts }: Pick<Results, 'archives' | 'texts'>): Findings {
  const names = participantsIn(archives.join('\n'));
  const inspected = names.length;
  if (inspected === 0) return { inspected, findings: [] };
  const [file, text = ''] = [...texts].find(([path]) => path.endsWith(ROSTER)) ?? [];
  if (!file) {
    const message = '缺少《各卷出场角色对账表》';
    const finding = { severity: 'error', kind: 'missing', file: '角色与势力库', message } as const;
    return { inspected, findings: [finding] };
  }
  const unlisted = names.filter((name) => !text.includes(name)).join('、');
  const message = `这些角色没写进对账表：${unlisted}（可能是同一个角色的另一种叫法，请确认）`;
  return {
    inspected,
    findings: unlisted ? [{ severity: 'warn', kind: 'incomplete', file, message }] : [],
  };
}
