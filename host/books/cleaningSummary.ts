import { isRecord, type JsonRecord, listOf, rawTextOf, textsOf } from '../../shared/jsonValues';
import type { CleaningSummary } from '../../shared/records/book';

const MOST_SAMPLES = 10;

export const finiteOr0 = (value: unknown): number =>
  typeof value === 'number' && Number.isFinite(value) ? value : 0;

/** What the splitter says of its cleaning; an older one may leave out or mistype anything. */
export function readCleaningSummary(section: unknown): CleaningSummary | undefined {
  if (!isRecord(section)) return undefined;
  const { removedByRule, suspicion } = section;
  const counts = Object.entries(isRecord(removedByRule) ? removedByRule : {});
  return {
    applied: section.applied === true,
    removedLines: finiteOr0(section.removedLines),
    removedByRule: Object.fromEntries(
      counts.filter((entry): entry is [string, number] => finiteOr0(entry[1]) > 0),
    ),
    trimmedLines: finiteOr0(section.trimmedLines),
    mergedPageDuplicates: finiteOr0(section.mergedPageDuplicates),
    droppedTocBlocks: finiteOr0(section.droppedTocBlocks),
    droppedTocLines: finiteOr0(section.droppedTocLines),
    suspicionCount: Array.isArray(suspicion) ? suspicion.length : finiteOr0(section.suspicionCount),
    samples: listOf(section.samples)
      .filter(isRecord)
      .slice(0, MOST_SAMPLES)
      .map(({ line, rule, before }) => ({
        line: finiteOr0(line),
        rule: rawTextOf(rule),
        before: rawTextOf(before),
      })),
  };
}

/** Why the splitter is unsure of the chapters; what calls for a decision comes before the rest. */
export function qualityReasonsOf({ arbitrationReasons, reasons }: JsonRecord): string[] {
  return textsOf(listOf(arbitrationReasons).length > 0 ? arbitrationReasons : reasons);
}
