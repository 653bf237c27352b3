import { expect, test } from 'vitest';
import { normalizeDomainView } from '../../../shared/pageViews';
import { parseProjectSitePayload, readDomainAgentResult } from './agentResult';
import { mergeDramaDomain, normalizeDramaDomain } from './dramaSection';
import { buildProjectSiteUpdateGuidance } from './updateGuidance';

const parseText = (text: string) => readDomainAgentResult(parseProjectSitePayload(text) ?? {});
const parse = (payload: unknown) => parseText(JSON.stringify(payload));

test.each([
  ['nothing known', { answer: 1 }, null],
  ['only edits', { edits: [{}] }, null],
  [
    'pages at the top',
    { settings: { rules: [{ title: ' 甲 ', note: ' ' }] } },
    { archive: { settings: { rules: [{ title: '甲' }] } } },
  ],
  [
    'pages in one place only',
    { pages: { plot: { volumes: [1] } }, settings: { a: 1 } },
    { archive: { plot: { volumes: [1] } } },
  ],
  ['a page that is no record', { settings: [1], plot: '文' }, null],
  [
    'a word that is not allowed',
    { settings: { map: { state: 'maybe' } } },
    { archive: { settings: { map: {} } } },
  ],
  [
    'an allowed word',
    { characters: { roles: [{ name: '甲', kind: 'lead', status: 'x' }] } },
    { archive: { characters: { roles: [{ name: '甲', kind: 'lead' }] } } },
  ],
  [
    'a line by its act',
    { plot: { lines: ['x', { volumeId: 'vol1', act: '印记', kind: 'side', more: 1 }] } },
    { archive: { plot: { lines: [{ id: 'vol1-line2', volumeId: 'vol1', name: '印记' }] } } },
  ],
  ['a line without its volume', { plot: { lines: [{ name: '印记' }] } }, null],
  [
    'style and sources',
    { profile: { styleDna: ['', '冷峻', 3], sources: [{ heading: 'x' }, { file: 'a.md' }] } },
    { profile: { styleDna: ['冷峻'], sources: [{ file: 'a.md', heading: '' }] } },
  ],
  [
    'to-dos',
    {
      todos: [
        { label: ' ' },
        { label: 'a', targetPage: 'Overview', scope: ' short' },
        { label: 'b', targetPage: ' plot ', scope: 'long' },
      ],
    },
    { todos: [{ label: 'a' }, { label: 'b', targetPage: 'plot', scope: 'long' }] },
  ],
  ['a cover', { cover: './成品\\a.PNG' }, { cover: '成品/a.PNG' }],
  ['a cover outside', { cover: 'a/../../b.png' }, null],
])('%s', (_what, payload, result) => {
  expect(parse(payload)).toEqual(result);
});

test('a report may stand in a fence, and its texts may quote one', () => {
  const report = { profile: { name: '```js\n{}\n```' } };
  expect(parse(report)).toEqual(report);
  expect(parseText('见下：\n```json\n{"cover":"a.png"}\n```')).toEqual({
    cover: 'a.png',
  });
  expect(parseText('没有')).toBeNull();
});

test('the example that the agent is shown survives whole', () => {
  const guidance = buildProjectSiteUpdateGuidance();
  const example = JSON.parse(/```json\n(.*)\n```/s.exec(guidance)?.[1] ?? '');
  const { settings, characters, plot, manuscript, view, ...others } = example;
  expect(parse(example)).toEqual({
    ...others,
    view: normalizeDomainView(view),
    archive: { settings, characters, plot, manuscript },
  });
  expect(normalizeDomainView(view)).toEqual(view);
});

test('only the way of reporting depends on the tool', () => {
  const withTool = buildProjectSiteUpdateGuidance().split('\n');
  const without = buildProjectSiteUpdateGuidance(false).split('\n');
  expect(withTool.flatMap((line, index) => (line === without[index] ? [] : index))).toEqual([1]);
  expect(
    withTool.filter((line) => /；由你写；最多 4 条，每条最多 30 字。$/.test(line)),
  ).toHaveLength(1);
});

test('a drama’s newer decisions take the place of those with the same label', () => {
  const previous = normalizeDramaDomain({
    decisions: [{ label: ' A ', value: '1' }, { label: 'B', value: '2' }, { label: '' }, 'x'],
    statusNote: '立项',
  });
  const next = normalizeDramaDomain({
    decisions: [
      { label: 'B', value: '3' },
      { label: 'C', value: '4' },
    ],
  });
  expect(mergeDramaDomain(previous, next)).toEqual({
    decisions: [
      { label: 'A', value: '1' },
      { label: 'B', value: '3' },
      { label: 'C', value: '4' },
    ],
    statusNote: '立项',
  });
  expect(normalizeDramaDomain({ decisions: [], statusNote: ' ' })).toBeUndefined();
});
