import type { ProjectArchive, WorldRule, WorldSubrule } from '../../shared/records/archive';
import type { HeadingNode } from './headings';
import { asGone, isGone, pairRenamed } from './pairRenamed';

/** Documents of the world's map and history, which have pages of their own. */
const MAP_HISTORY_DOC_NAME = /地图|地理格局|世界格局|世界历史|历史与时代/;

export const isMapOrHistoryRule = (rule: Pick<WorldRule, 'source'>): boolean =>
  MAP_HISTORY_DOC_NAME.test(rule.source?.file ?? '');

const toRule = ({ title, source, note, body }: HeadingNode, withDetail: boolean): WorldSubrule => ({
  title,
  source,
  ...(note && { note }),
  ...(withDetail && body && body !== note && { detail: body }),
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

type Settings = NonNullable<ProjectArchive['settings']>;

/** The rules of the world under the titles that their documents give them now. */
export function withNewTitles(settings: Settings, read: readonly WorldRule[]): Settings {
  const { rules = [], leftOut: before = [], ...others } = settings;
  const known = new Map(rules.map((rule) => [rule.title, rule]));
  const titles = new Set(read.map(({ title }) => title));
  const renamed = pairRenamed<WorldRule, WorldRule>(
    read.filter(({ title }) => !known.has(title) && !before.includes(title)),
    rules.filter((rule) => !titles.has(rule.title) && !isGone(rule)),
    [({ source }) => source?.file],
  );
  const rowOf = (rule: WorldRule) => renamed.get(rule) ?? known.get(rule.title);
  const told = new Map(read.map((rule) => [rowOf(rule), rule]));
  const followed = rules.map((row) => {
    const { title = row.title, source = row.source } = told.get(row) ?? asGone(row);
    return { ...row, title, ...(source && { source }) };
  });
  const leftOut = read.filter((rule) => !rowOf(rule)).map(({ title }) => title);
  return { ...others, rules: followed, ...(leftOut.length > 0 && { leftOut }) };
}
