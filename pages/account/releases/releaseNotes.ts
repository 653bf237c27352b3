import type { FeatureRelease } from '../../../shared/records/account';

export const releasePlatformLabels = { web: '网页端', desktop: '客户端' } as const;
export type ReleasePlatform = keyof typeof releasePlatformLabels;

const releaseCategories = [
  { category: 'feature', label: '新增功能' },
  { category: 'improvement', label: '体验优化' },
  { category: 'fix', label: 'Bug 修复' },
] as const;

/** Versions of the web pages begin with the word for them, as in `web-v3.12`. */
const WEB_PREFIX_LENGTH = 5;

export const releaseVersionLabel = ({
  platform,
  version,
}: Pick<FeatureRelease, 'platform' | 'version'>): string =>
  platform === 'web' ? version.slice(WEB_PREFIX_LENGTH) : version;

const dayParts = new Intl.DateTimeFormat('zh-CN', {
  timeZone: 'Asia/Shanghai',
  year: 'numeric',
  month: 'numeric',
  day: 'numeric',
});

export function releaseDateLabel(day: string): string {
  const date = new Date(`${day}T00:00:00+08:00`);
  if (Number.isNaN(date.getTime())) return '';
  const parts = new Map(dayParts.formatToParts(date).map(({ type, value }) => [type, value]));
  return `${parts.get('year')} 年 ${parts.get('month')} 月 ${parts.get('day')} 日`;
}

export const groupReleaseItems = (items: FeatureRelease['items']) =>
  releaseCategories
    .map((group) => ({
      ...group,
      items: items
        .filter(({ category }) => category === group.category)
        .toSorted((a, b) => a.sortOrder - b.sortOrder),
    }))
    .filter((group) => group.items.length > 0);
