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
  const above = rules.flatMap((rule) =>
    [...new Set(namesAbove(rule))].map((name) => `${rule.title}\n${name}`),
  );
  const named = groupBy(above, String);
  return rules.map((rule) => {
    const isOwn = (name: string) => named.get(`${rule.title}\n${name}`)?.length === 1;
    const own = called.get(rule.title)?.length !== 1 && namesAbove(rule).find(isOwn);
    return own && own !== rule.title ? { ...rule, title: `${own} · ${rule.title}` } : rule;
  });
}
