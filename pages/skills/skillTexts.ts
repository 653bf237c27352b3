import type { SkillRecord } from '../../shared/records/skill';
import { searched, simplified } from '../../shared/simplified';

type Named = Pick<SkillRecord, 'name' | 'tags'>;

export const SOURCE_LABELS: Readonly<Record<SkillRecord['source'], string>> = {
  system: '官方',
  community: '社区',
  local: '本地',
  user: '我的',
};

/** What the maker sorts skills by, and no author asks for. */
const INFRASTRUCTURE_TAGS: ReadonlySet<string> = new Set([
  '统一管线',
  '三线共用',
  '四线共用',
  '三方共用基建',
  '实时搜索',
  '内容库配方',
  '设定装配',
]);

/** Tells skills apart across all sources. */
export const skillIdentity = ({ skillKey, id, name }: SkillRecord): string =>
  skillKey || id || name;

export const skillInvocationCommand = (skill: SkillRecord): string => `/${skillIdentity(skill)}`;

const NO_SUMMARY = '查看详情，了解这个技能怎么用。';
/** A description speaks to the agent first; the author need not read when it takes the skill up. */
const OPENINGS = [
  /^当用户说[^。；]*?时用它[，,]?/,
  /^当用户说[^。；]*?时进[，,]?/,
  /^也在[^。；]*?时进[，,]?/,
];

export function skillSummary({ summary, description = '' }: SkillRecord): string {
  if (summary?.trim()) return summary.trim();
  const told = description.replace(/\s+/g, ' ').trim();
  if (!told) return NO_SUMMARY;
  const rest = OPENINGS.reduce((text, opening) => text.replace(opening, ''), told).trim();
  const [sentence = ''] = rest.split(/[。；;]/);
  return sentence.trim() || told.slice(0, 40);
}

export const skillTags = ({ tags = [] }: Pick<SkillRecord, 'tags'>): string[] => [
  ...new Set(tags.map((tag) => tag.trim()).filter(Boolean)),
];

function displayTags(skill: Pick<SkillRecord, 'tags'>): readonly string[] {
  const all = skillTags(skill);
  const telling = all.filter((tag) => !INFRASTRUCTURE_TAGS.has(tag));
  return telling.length > 0 ? telling : all;
}

export const skillCategoryLabel = (skill: SkillRecord): string =>
  displayTags(skill)[0] ?? '通用技能';
export const skillFooterTags = (skill: SkillRecord): readonly string[] =>
  displayTags(skill).slice(1, 3);

export const skillSearchText = (skill: SkillRecord): string =>
  searched(
    [
      skill.id,
      skill.name,
      skill.summary,
      skill.description,
      skill.path,
      skill.version,
      skill.latestVersion,
      skill.source,
      ...(skill.tags ?? []),
    ].join(' '),
  );

/** What an author could say to have the skill used, as its description quotes it. */
export function skillExamplePhrases({ description = '' }: SkillRecord): string[] {
  const quoted = [...description.matchAll(/「([^「」]*)」/g)].map(([, phrase = '']) => phrase);
  const phrases = quoted.flatMap((phrase) => phrase.split(/[/、]/)).map((phrase) => phrase.trim());
  return [...new Set(phrases.filter(Boolean))].slice(0, 4);
}

/** What the author should know before using it; nothing where all is well. */
export function skillStatusLabel(skill: SkillRecord): string | undefined {
  const { availability, updateAvailable, installed, source } = skill;
  if (availability === 'invalid') return '内容无效';
  if (availability === 'incompatible') return '不兼容';
  if (availability === 'needs-setup') return '需配置';
  if (updateAvailable) return '有新版本';
  const isOffered = source === 'community' || source === 'system';
  return isOffered && !installed ? '可安装' : undefined;
}

export const wordsOf = ({ name, tags = [] }: Named): string =>
  simplified([name, ...tags].join(' '));

/** Each kind of skill has a weave of its own. */
export function skillHeaderTone(skill: Named): number {
  const words = wordsOf(skill);
  if (/拆书|拆解|拆文/.test(words)) return 1;
  if (/短剧|短篇/.test(words)) return 2;
  return /视觉|封面|漫画|人设|画风/.test(words) ? 3 : 0;
}

/** One of three tones, always the same for the same text. */
export const tileTone = (text: string): number =>
  [...text].reduce((sum, character) => sum + character.charCodeAt(0), 0) % 3;

export interface ShelfFilter {
  readonly source: 'system' | 'community';
  readonly search: string;
  readonly tag: string;
  readonly state: 'all' | 'installed' | 'updates';
}

const byPlace = (a: SkillRecord, b: SkillRecord) =>
  Number(b.updateAvailable ?? false) - Number(a.updateAvailable ?? false) ||
  (a.featured ?? 99) - (b.featured ?? 99) ||
  a.name.localeCompare(b.name, 'zh-CN');

export const offeredSkills = (skills: readonly SkillRecord[], source: ShelfFilter['source']) =>
  skills.filter((skill) => !skill.hidden && skill.source === source);

export function listSkills(
  skills: readonly SkillRecord[],
  { source, search, tag, state }: ShelfFilter,
): SkillRecord[] {
  const words = searched(search);
  const isInState = ({ installed, updateAvailable }: SkillRecord) =>
    source === 'system' ||
    state === 'all' ||
    (state === 'installed' ? installed : updateAvailable === true);
  return offeredSkills(skills, source)
    .filter(isInState)
    .filter((skill) => skillSearchText(skill).includes(words))
    .filter((skill) => tag === 'all' || skillTags(skill).includes(tag))
    .sort(byPlace);
}
