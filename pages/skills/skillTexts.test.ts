import { expect, test } from 'vitest';
import type { SkillRecord } from '../../shared/records/skill';
import {
  listSkills,
  skillCategoryLabel,
  skillExamplePhrases,
  skillFooterTags,
  skillStatusLabel,
  skillSummary,
} from './skillTexts';

const skill = (change: Partial<SkillRecord>): SkillRecord => ({
  id: 'x',
  name: '大纲',
  path: '',
  source: 'system',
  installed: true,
  ...change,
});

test.each([
  [{ summary: ' 写大纲 ' }, '写大纲'],
  [{ summary: ' ', description: '当用户说写大纲时用它，帮你列出章节。还能改。' }, '帮你列出章节'],
  [{ description: '当用户说A时进，也在B时进，看看\n前后；再说' }, '看看 前后'],
  [{ description: '当用户说写大纲时用它。' }, '当用户说写大纲时用它。'],
  [{}, '查看详情，了解这个技能怎么用。'],
])('the summary of %j is %j', (change, summary) => {
  expect(skillSummary(skill(change))).toBe(summary);
});

test('a skill is sorted by what an author asks for', () => {
  const outline = skill({ tags: ['统一管线', ' 长篇 ', '大纲', '大纲', '章节', '卷'] });
  expect([skillCategoryLabel(outline), skillFooterTags(outline)]).toEqual([
    '长篇',
    ['大纲', '章节'],
  ]);
  expect(skillCategoryLabel(skill({ tags: ['统一管线'] }))).toBe('统一管线');
  expect(skillCategoryLabel(skill({}))).toBe('通用技能');
});

test('the phrases that a description quotes are offered', () => {
  const description = '听到「写大纲/列章节」「写大纲、排卷」「」时用它';
  expect(skillExamplePhrases(skill({ description }))).toEqual(['写大纲', '列章节', '排卷']);
});

test.each([
  [{ availability: 'needs-setup', updateAvailable: true }, '需配置'],
  [{ updateAvailable: true }, '有新版本'],
  [{ installed: false }, '可安装'],
  [{ installed: false, source: 'local' }, undefined],
] as const)('%j is told as %s', (change, label) => {
  expect(skillStatusLabel(skill(change))).toBe(label);
});

test('the shelf shows one catalogue, with updates first, then the featured, then by name', () => {
  const shelf = [
    skill({ id: 'b', name: '乙', tags: ['改稿', '短剧'] }),
    skill({ id: 'a', name: '甲', featured: 2 }),
    skill({ id: 'c', name: '丙', updateAvailable: true }),
    skill({ id: 'h', name: '隐', hidden: true }),
    skill({ id: 'm', name: '社', source: 'community', installed: false }),
  ];
  const ids = (change: object) =>
    listSkills(shelf, { source: 'system', search: '', tag: 'all', state: 'all', ...change }).map(
      ({ id }) => id,
    );
  expect(ids({})).toEqual(['c', 'a', 'b']);
  expect(ids({ search: ' 甲 ' })).toEqual(['a']);
  expect(ids({ search: '短劇' })).toEqual(['b']);
  expect(ids({ tag: '改稿' })).toEqual(['b']);
  expect(ids({ state: 'updates' })).toHaveLength(3);
  expect(ids({ source: 'community' })).toEqual(['m']);
  expect(ids({ source: 'community', state: 'installed' })).toEqual([]);
});
