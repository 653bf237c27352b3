import { boldLineOf, labelOf } from './markdown';
import type { Findings, Results } from './results';
import type { OutputTemplate } from './templates';

const LONGEST_LABEL = 24;

/** The sections of a text; a long bold line or a bold sentence is emphasis. */
function labelsIn(text: string): string[] {
  return text.split('\n').flatMap((line) => {
    const heading = /^##(?!#)\s+(\S.*)$/.exec(line)?.[1];
    if (heading !== undefined) return [labelOf(heading)];
    const bold = boldLineOf(line);
    return bold && bold.length <= LONGEST_LABEL && !/[。！？；，]/.test(bold)
      ? [labelOf(bold)]
      : [];
  });
}

const isLike = (one: string, other: string) => one.includes(other) || other.includes(one);
const listed = (names: readonly string[]) => names.map((name) => `「${name}」`).join('');

/** Whether each file has the sections of its template. */
export function checkStructure(
  { texts }: Pick<Results, 'texts'>,
  templates: readonly OutputTemplate[],
): Findings {
  const findings: Findings['findings'][number][] = [];
  let inspected = 0;
  for (const { isFor, sections, allows } of templates) {
    if (sections.length === 0) continue;
    for (const [file, text] of texts) {
      if (!isFor(file)) continue;
      inspected++;
      const labels = labelsIn(text);
      const missing = sections.filter((name) => !labels.some((label) => isLike(label, name)));
      const extra = labels.filter(
        (label) => !sections.some((name) => isLike(label, name)) && !allows(label),
      );
      const flaw = { kind: 'incomplete', file } as const;
      if (missing.length > 0) {
        findings.push({ ...flaw, severity: 'error', message: `缺少${listed(missing)}部分` });
      }
      if (extra.length > 0) {
        const message = `多出模板里没有的部分：${listed(extra)}`;
        findings.push({ ...flaw, severity: 'warn', message });
      }
    }
  }
  return { inspected, findings };
}
