import { groupBy } from '../../shared/groupBy';
import { pathParts } from '../../shared/paths';
import type { WorldRule, WorldSubrule } from '../../shared/records/archive';
import { simplified } from '../../shared/simplified';
import { stripFileExtension } from '../manuscript';
import { type HeadingNode, withoutBold } from './headings';

/** Documents of the world's map and history, which have pages of their own. */
const MAP_HISTORY_DOC_NAME = /地图|地理格局|世界格局|世界历史|历史与时代|大事记|编年史|年表/;

export const isMapOrHistoryRule = (rule: Pick<WorldRule, 'source'>): boolean =>
  MAP_HISTORY_DOC_NAME.test(simplified(rule.source?.file ?? ''));

const toRule = ({ title, source, note, body }: HeadingNode, withDetail: boolean): WorldSubrule => ({
  title,
  source,
  ...(note && { note }),
  ...(withDetail && body && withoutBold(body) !== note && { detail: body }),
});

/** The main rules of a document are its top headings; what stands below the second level is text. */
export const toWorldRules = (
  nodes: readonly HeadingNode[],
  { withMainDetail = false } = {},
): WorldRule[] =>
  nodes.map((node) => ({
    ...toRule(node, withMainDetail),
    ...(node.children.length > 0 && {
      subrules: node.children.map((child) => toRule(child, true)),
    }),
  }));

const namesAbove = ({ source }: WorldRule) =>
  pathParts(stripFileExtension(source?.file ?? '')).toReversed();

/** Where several notes tell of a rule by one name, each bears that of its file or folder too: "纸人村 · 规则". */
export function withOwnTitles(rules: readonly WorldRule[]): readonly WorldRule[] {
  const called = groupBy(rules, ({ title }) => title);
  return rules.map((rule) => {
    const others = (called.get(rule.title) ?? []).filter((other) => other !== rule);
    const names = new Set(others.flatMap(namesAbove));
    const own = others.length > 0 && namesAbove(rule).find((name) => !names.has(name));
    return own && own !== rule.title ? { ...rule, title: `${own} · ${rule.title}` } : rule;
  });
}
