import { expect, test } from 'vitest';
import type { ProjectFileEntry } from '../../../shared/records/file';
import {
  beatFacts,
  beatSummary,
  findEpisodes,
  groupDramaFiles,
  outlineEpisodes,
  readBeats,
  titleOf,
} from './episodes';

const episodesOf = (paths: readonly string[], roles?: Parameters<typeof groupDramaFiles>[1]) =>
  findEpisodes(
    groupDramaFiles(
      paths.map(
        (path, place): ProjectFileEntry => ({
          path,
          name: path.slice(path.lastIndexOf('/') + 1),
          kind: 'file',
          // Each is newer than those before it.
          updatedAt: `2026-05-${path.includes('旧') ? '01' : 10 + place}`,
        }),
      ),
      roles,
    ),
  );

test.each([
  [
    'the files of an episode however its number is written',
    ['05-剧本/EP1.md', '06-镜头意图表/ep001.md', '07-审稿/第一集-审稿.md', '05-剧本/EP123.md'],
    ['EP01: script shots review', 'EP123: script'],
  ],
  [
    'episodes in the order of their numbers',
    ['05-剧本/EP10.md', '05-剧本/EP2.md', '06-镜头意图表/EP3.md'],
    ['EP02: script', 'EP03: shots', 'EP10: script'],
  ],
  [
    'each episode of a file that holds several',
    ['05-剧本/第9集.md', '05-剧本/第9-11集.md', '06-镜头意图表/EP10-11.md'],
    ['EP09: script', 'EP10: script shots', 'EP11: script shots'],
  ],
  [
    'scripts without numbers by their names',
    ['05-剧本/夜班.md', '05-剧本/停电.txt', '04-分集卡点表.md'],
    ['停电: script', '夜班: script'],
  ],
  [
    'scripts without numbers beside shots that have them',
    ['05-剧本/夜班.md', '06-镜头意图表/EP1.md'],
    ['夜班: script', 'EP01: shots'],
  ],
])('finds %s', (_, paths, found) => {
  const parts = ['script', 'shots', 'review'] as const;
  expect(
    episodesOf(paths).map(
      (episode) => `${episode.label}: ${parts.filter((part) => episode[part]).join(' ')}`,
    ),
  ).toEqual(found);
});

test('an episode with a script of its own does not show a shared one', () => {
  const scripts = episodesOf(['05-剧本/第9集.md', '05-剧本/第9-10集.md']).map(
    ({ script }) => script,
  );
  expect(scripts.map((script) => script?.name)).toEqual(['第9集.md', '第9-10集.md']);
});

test('an episode shows the file that was changed last', () => {
  const [episode] = episodesOf(['05-剧本/EP1.md', '剧本旧稿/EP1.md', '05-剧本/01 旧名.md']);
  expect(episode?.script?.path).toBe('05-剧本/EP1.md');
});

test('an episode shows its last review, whichever was changed last', () => {
  const [episode] = episodesOf(['审稿/EP03 二审.md', '审稿/EP03 审稿.md']);
  expect(episode?.review?.name).toBe('EP03 二审.md');
});

test.each([
  [
    'numbers in folders',
    ['剧本/05.md', '分镜/05.md', '审稿/05.md'],
    ['字幕/05.md', '剧本/05 修改意见.md', '视频提示词/09.md', '剧本/第9-20集爽点分析.md'],
  ],
  [
    'titles at the top',
    ['第5集 复仇计划.md', '第5集 复仇计划-分镜表.md', '第5集审稿.md'],
    ['第5集 字幕.md', '第5集剧情简介.md', '第6集大纲.md', '复仇计划人物.md'],
  ],
  [
    'a folder for each episode',
    ['第05集 最后的镜头/剧本.md', '第05集 最后的镜头/分镜.md', '第05集 最后的镜头/审稿意见.md'],
    ['第05集 最后的镜头/提示词.md', '第06集/大纲.md'],
  ],
  [
    'English',
    ['Scripts/Episode 5 - The Last Shot.md', 'S01E05 storyboard.md', 'Reviews/Episode 05.md'],
    ['Subtitles/Episode 5.md', 'S01E05 prompts.md', 'Step 6.md'],
  ],
  [
    'full-width digits, traditional writing and numerals',
    ['劇本/第５集　復仇計劃.md', '分鏡/第五集.md', '審稿/ＥＰ０５.md'],
    ['劇本/第５集修改意見.md', '字幕/第五集.md'],
  ],
  [
    'a folder that says nothing beside one that does',
    ['05-剧本/旧名/EP5.md', '06-镜头意图表/旧名/EP5.md', '07-审稿/旧名/EP5.md'],
    ['英文版/EP5.md', '06-镜头意图表/EP5-首帧提示词.md', '第5集.md'],
  ],
])('of an episode stands its own script, whatever lies beside it: %s', (_, own, others) => {
  expect(
    episodesOf([...own, ...others]).map(({ script, shots, review }) =>
      [script, shots, review].map((file) => file?.path),
    ),
  ).toEqual([own]);
});

test('older episodes stay beside the first in a new folder', () => {
  const paths = ['正文/第1集.md', '第2集 雨夜.md', '05-剧本/EP003.md'];
  expect(episodesOf(paths).map(({ script }) => script?.path)).toEqual(paths);
});

test('a role that the author has pinned takes no other files', () => {
  const paths = ['05-剧本/EP1.md', '台本/EP2.md'];
  expect(episodesOf(paths, { script: ['台本/EP2.md'] })).toMatchObject([{ id: 'EP002' }]);
  expect(episodesOf(paths, { script: [] })).toEqual([]);
});

const made = episodesOf(['05-剧本/EP1.md', '05-剧本/EP3.md']);
const tableOf = (header: string, ...rows: string[]) =>
  [header, header.replace(/[^|]+/g, '---'), ...rows].map((row) => `|${row}|`).join('\n');
const planOf = (text: string) => [{ path: '04-分集卡点表.md', text }];

test.each([
  [
    'numbers in any form join what is made',
    tableOf('集号|集名', '第 3 集|两本账', '01|夜账', '第二集|缺钱'),
    ['EP01 · 夜账 ✓', 'EP02 · 缺钱', 'EP03 · 两本账 ✓'],
  ],
  [
    'rows without numbers go by their place',
    tableOf('集名|冲突', '夜账|算盘', '两本账|借据', '缺钱|寿宴'),
    ['EP01 · 夜账 ✓', 'EP03 · 两本账 ✓', '缺钱'],
  ],
  [
    'a stage is planned for each of its episodes',
    tableOf('集数|集名', '1-2|相认', '2|缺钱', '3-4|翻脸', '合计|'),
    ['EP01 · 相认 ✓', 'EP02 · 缺钱', 'EP03 · 翻脸 ✓', 'EP04 · 翻脸', '合计'],
  ],
  [
    'a sum below the plan belongs to no episode',
    tableOf('集|集名', '**1**|夜账', '3|两本账', '**合计**|'),
    ['EP01 · 夜账 ✓', 'EP03 · 两本账 ✓', '合计'],
  ],
  [
    'a plan in several tables is read whole, and a summary does not replace it',
    [
      tableOf('项|值', '平台|竖屏'),
      tableOf('集|集名', '1|夜账'),
      tableOf('集|集名', '3|两本账'),
      tableOf('集号|付费', '3|是'),
    ].join('\n\n'),
    ['EP01 · 夜账 ✓', 'EP03 · 两本账 ✓'],
  ],
  ['without a plan there is what is made', '还没有表', ['EP01 ✓', 'EP03 ✓']],
])('%s', (_, plan, outline) => {
  expect(
    outlineEpisodes(readBeats(planOf(plan), made), made).map(
      (entry) => titleOf(entry) + (entry.production ? ' ✓' : ''),
    ),
  ).toEqual(outline);
});

test.each([
  [
    'further documents of the plan add what it lacks, a storyline does not',
    {
      '03-故事脉络.md': tableOf('集数|大事', '1-10|相认', '11|翻脸'),
      '04-分集卡点表-01.md': tableOf('集|集名', '1|夜账', '2|缺钱', '合计|'),
      '04-分集卡点表-02.md': tableOf('集|集名', '2|旧稿', '3|寿宴', '合计|'),
      '04-分集卡点说明.md': tableOf('集号|付费', '4|是'),
    },
    ['夜账 04-分集卡点表-01.md', '缺钱 04-分集卡点表-01.md', '寿宴 04-分集卡点表-02.md'],
  ],
  [
    'a document without episodes is no plan beside one that names them',
    {
      '04-分集/钩子.md': tableOf('钩子|收', '借据|是'),
      '04-分集/表.md': tableOf('集|集名', '1|夜账'),
    },
    ['夜账 04-分集/表.md'],
  ],
  [
    'where no table names episodes, the first is the plan',
    { '03-脉络.md': tableOf('集名', '寿宴'), '04-分集.md': tableOf('集名', '夜账') },
    ['夜账 04-分集.md'],
  ],
])('%s', (_, texts, found) => {
  const entries = Object.keys(texts).map((path) => ({
    path,
    name: path,
    kind: 'file' as const,
    updatedAt: '',
  }));
  const documents = groupDramaFiles(entries, undefined).beats.map(({ path }) => ({
    path,
    text: Object.entries(texts).find(([name]) => name === path)?.[1] ?? '',
  }));
  const rows = readBeats(documents, []).filter(({ cells }) => cells.at(-1));
  expect(rows.map(({ cells, path }) => `${cells.at(-1)} ${path}`)).toEqual(found);
});

test('a row tells all but its number, and its summary', () => {
  const [beat] = readBeats(planOf(tableOf('集|集名|一句话冲突|卡点', '1|夜账||太后推门')), made);
  if (!beat) throw new Error('There is no row.');
  expect(beatFacts(beat)).toEqual([
    ['集名', '夜账'],
    ['一句话冲突', ''],
    ['卡点', '太后推门'],
  ]);
  expect(beatSummary(beat)).toBeUndefined();
  const [bold] = readBeats(
    planOf(tableOf('集|冲突', '1|太后**不肯**，<br>`他`*走*了 2 * 3')),
    made,
  );
  expect(beatSummary(bold)).toBe('太后不肯，\n他走了 2 * 3');
});
