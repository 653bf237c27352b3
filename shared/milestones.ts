const CHAPTER_STEP = 50;
const WORD_STEP = 50_000;
const TEN_THOUSAND = 10_000;

export interface ReachedMilestone {
  readonly kind: 'chapters' | 'words' | 'volume';
  readonly label: string;
}

export interface Milestone extends ReachedMilestone {
  /** The day on which it was first reached. */
  readonly date: string;
}

const multiplesUpTo = (step: number, limit: number): number[] =>
  Array.from({ length: Math.max(0, Math.floor(limit / step)) }, (_, i) => (i + 1) * step);

export function reachedMilestones(reached: {
  readonly chapters: number;
  readonly words: number;
  readonly volumes: number;
}): ReachedMilestone[] {
  return [
    ...multiplesUpTo(CHAPTER_STEP, reached.chapters).map((count) => ({
      kind: 'chapters' as const,
      label: `满 ${count} 章`,
    })),
    ...multiplesUpTo(WORD_STEP, reached.words).map((count) => ({
      kind: 'words' as const,
      label: `满 ${count / TEN_THOUSAND} 万字`,
    })),
    ...multiplesUpTo(1, reached.volumes).map((volume) => ({
      kind: 'volume' as const,
      label: `第 ${volume} 卷写完`,
    })),
  ];
}

/** Adds what is new. A milestone keeps its first day, also when the counts fall behind it again. */
export function recordMilestones(
  existing: readonly Milestone[],
  reached: readonly ReachedMilestone[],
  date: string,
): { readonly milestones: Milestone[]; readonly added: Milestone[] } {
  const keyOf = ({ kind, label }: ReachedMilestone) => `${kind}:${label}`;
  const known = new Set(existing.map(keyOf));
  const added: Milestone[] = [];
  for (const { kind, label } of reached) {
    const key = keyOf({ kind, label });
    if (known.has(key)) continue;
    known.add(key);
    added.push({ kind, label, date });
  }
  return { milestones: [...existing, ...added], added };
}
