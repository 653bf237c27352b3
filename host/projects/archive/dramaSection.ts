import { isRecord, listOf, textOf } from '../../../shared/jsonValues';
import type { DramaDomainSection } from '../../../shared/records/archive';

type Decisions = NonNullable<DramaDomainSection['decisions']>;

const section = (decisions: Decisions, statusNote?: string): DramaDomainSection | undefined =>
  decisions.length > 0 || statusNote
    ? { ...(decisions.length > 0 && { decisions }), ...(statusNote && { statusNote }) }
    : undefined;

export function normalizeDramaDomain(value: unknown): DramaDomainSection | undefined {
  if (!isRecord(value)) return undefined;
  const decisions = listOf(value.decisions)
    .filter(isRecord)
    .flatMap((decision) => {
      const label = textOf(decision.label);
      const answer = textOf(decision.value);
      return label && answer ? [{ label, value: answer }] : [];
    });
  return section(decisions, textOf(value.statusNote));
}

/** A new decision takes the place of the one with the same label. */
export function mergeDramaDomain(
  previous: DramaDomainSection | undefined,
  next: DramaDomainSection | undefined,
): DramaDomainSection | undefined {
  const decisions = [...(previous?.decisions ?? []), ...(next?.decisions ?? [])];
  const latest = new Map(decisions.map((decision) => [decision.label, decision]));
  return section([...latest.values()], next?.statusNote ?? previous?.statusNote);
}
