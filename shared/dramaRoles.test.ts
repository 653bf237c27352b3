import { expect, test } from 'vitest';
import {
  applyDramaRolePaths,
  DRAMA_ROLE_ORDER,
  type DramaRoleConfig,
  type DramaRoleGroups,
  detectDramaRole,
  resolveDramaRoles,
  toDramaRolePaths,
} from './dramaRoles';

test.each([
  ['资料/剧本参考.md', 'source'],
  ['参考资料.md', 'source'],
  ['08-交付/人物小传合集.md', 'delivery'],
  ['05-剧本\\EP01-审稿意见.md', 'review'],
  ['06-镜头意图表/EP01.md', 'shots'],
  ['Episode_Plan.txt', 'beats'],
  ['Scripts/ep01.MD', 'script'],
  ['劇本/第1集.md', 'script'],
  ['05-剧本/EP002 镜头前的耳光.md', 'script'],
  ['05-剧本/EP08 审核风波-审稿意见.md', 'review'],
  ['05-剧本/03 交付尾款.md', 'script'],
  ['05-剧本/第9-11集 分镜表（终稿）.md', 'shots'],
  ['剧本/EP01 婚礼-审稿意见（老王）.md', 'review'],
  ['替身律师1-10集.md', 'script'],
  ['07-审稿/EP003 最后的镜头.md', 'review'],
  ['第7集 婚礼.md', 'script'],
  ['第一季/EP004 神秘人物.md', 'script'],
  ['EP01-10 分集卡点.md', 'beats'],
  ['正文/第5集 复仇计划.md', 'script'],
  ['第一季/05 神秘人物.md', 'script'],
  ['第5集剧情简介.md', undefined],
  ['05-剧本/EP012 计划.md', undefined],
  ['05-剧本/第9-20集爽点分析.md', undefined],
  ['第3集 拍摄计划.md', undefined],
  ['大纲/剧本/EP001.md', 'script'],
  ['剧本创作/大纲/EP001.md', undefined],
  ['剧本/人物/林晚.md', 'characters'],
  ['剧本/EP01-10 分集卡点.md', 'beats'],
  ['EP003 节拍表.md', 'beats'],
  ['剧本/EP003 心跳的节拍.md', 'script'],
  ['剧本/神秘人物.md', 'script'],
  ['第01集 最后的镜头/剧本.md', 'script'],
  ['第01集/分镜表.md', 'shots'],
  ['Scripts/Episode 5 - The Last Shot.md', 'script'],
  ['Step 2.md', undefined],
  ['05-剧本/EP003-视频提示词.md', undefined],
  ['提示词/角色/林晚.md', undefined],
  ['分镜提示词/EP003.md', 'shots'],
  ['第1-20集大纲.md', undefined],
  ['00-创作总表.md', undefined],
  ['05-剧本/旧稿/EP006.md', undefined],
  ['05-剧本/EP006 (冲突副本 2026-12-31).md', undefined],
  ['.inkloom/剧本.md', undefined],
  ['05-剧本/EP01.docx', undefined],
])('%s is a file for %s', (path, role) => {
  expect(detectDramaRole(path)).toBe(role);
});

const entries = (...paths: string[]) => paths.map((path) => ({ path }));
const pathsOf = (groups: DramaRoleGroups) =>
  Object.fromEntries(
    DRAMA_ROLE_ORDER.filter((role) => groups[role].length > 0).map((role) => [
      role,
      groups[role].map(({ path }) => path),
    ]),
  );

test.each([
  ['剧本/**', ['剧本/a/1.md'], ['05-剧本/1.md']],
  ['05-剧本/', ['05-剧本/a/1.md'], ['05-剧本.md']],
  ['*.md', ['a.MD'], ['x/a.md']],
  ['**/*.md', ['x/a.md'], ['a.md']],
  ['a/**/b.md', ['a/x/b.md', 'a/x/y/b.md'], ['a/b.md']],
  ['EP?.md', ['ep1.md'], ['EP10.md']],
  ['{a,b}.md', ['{a,b}.md'], ['a.md']],
  // Tried one way after the other, it would still be at work tomorrow.
  [`${'**a'.repeat(40)}**b.md`, [`${'a'.repeat(40)}b.md`], [`${'a'.repeat(200)}.md`]],
])('the pattern %s', (pattern, inside, outside) => {
  const groups = resolveDramaRoles(entries(...inside, ...outside), { script: [pattern] });
  expect(pathsOf(groups).script).toEqual(inside);
});

test('the people of the novel that a drama is made from are none of the drama', () => {
  const novel = ['盐都旧账/人物.md', '盐都旧账/正文/第一卷/第001章 码头.md'];
  const drama = ['人物/林晚.md', '剧本/第1集 第二章婚书.md', '剧本/人物.md'];
  expect(pathsOf(resolveDramaRoles(entries(...novel, ...drama)))).toEqual({
    script: ['剧本/第1集 第二章婚书.md'],
    characters: ['剧本/人物.md', '人物/林晚.md'],
    source: novel,
  });
});

test('pages group files as the host does', () => {
  const files = entries(
    '剧本/EP10.md',
    '剧本\\EP2.md',
    '剧本/EP2.md',
    '人物/林晚.md',
    '旧剧本/1.md',
  );
  const config: DramaRoleConfig = { script: ['剧本/'], market: ['市场.md'] };
  const groups = resolveDramaRoles(files, config);
  expect(pathsOf(groups)).toEqual({
    script: ['剧本/EP2.md', '剧本/EP10.md'],
    characters: ['人物/林晚.md'],
  });
  const table = toDramaRolePaths(groups, config);
  expect(table).toEqual({ script: ['剧本/EP2.md', '剧本/EP10.md'], market: [] });
  expect(applyDramaRolePaths(files, table)).toEqual(groups);
  expect(pathsOf(applyDramaRolePaths(entries('剧本/a.md', 'x.md'), { review: ['x.md'] }))).toEqual({
    review: ['x.md'],
    script: ['剧本/a.md'],
  });
});
