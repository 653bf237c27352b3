import type { WorldRule, WorldSubrule } from '../../shared/records/archive';

// Authors and agents regroup rules all the time. A part of a rule is a rule like any other that stands below one: in a
// plain list its title names both, and so whoever moves it only gives it another name.

const BELOW = '\n';

export const titleBelow = (rule: string | undefined, title: string): string =>
  rule === undefined ? title : `${rule}${BELOW}${title}`;

/** The title of a rule by itself, and that of the one below which it stands. */
export function readTitle(whole: string): { readonly title: string; readonly below?: string } {
  const [title = '', below] = whole.split(BELOW).reverse();
  return { title, ...(below !== undefined && { below }) };
}

/** All rules in a plain list, each before its parts. */
export const inPlainList = (rules: readonly WorldRule[] = []): readonly WorldRule[] =>
  rules.flatMap(({ subrules = [], ...rule }) => [
    rule,
    ...subrules.map((part) => ({ ...part, title: titleBelow(rule.title, part.title) })),
  ]);

/** The rules of a plain list with their parts. One that stands below none of them is not shown. */
export function withPartsBelow(list: readonly WorldRule[]): readonly WorldRule[] {
  const rules = list.filter(({ title }) => readTitle(title).below === undefined);
  const named = new Map(rules.toReversed().map((rule) => [rule.title, rule]));
  const parts = new Map(rules.map((rule) => [rule, [] as WorldSubrule[]]));
  for (const row of list) {
    const { title, below } = readTitle(row.title);
    // Two may have one title: each has the parts that stand behind it.
    if (below === undefined) named.set(title, row);
    else parts.get(named.get(below) ?? row)?.push({ ...row, title });
  }
  return rules.map((rule) => {
    const own = parts.get(rule) ?? [];
    const titles = new Set(own.map(({ title }) => title));
    const subrules = [...own, ...(rule.subrules?.filter(({ title }) => !titles.has(title)) ?? [])];
    return subrules.length > 0 ? { ...rule, subrules } : rule;
  });
}
