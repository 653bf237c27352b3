import type { FeatureRelease } from '../../shared/records/account';

type Item = FeatureRelease['items'][number];

const item = (category: Item['category'], title: string, summary: string): Item => ({
  id: title,
  category,
  title,
  summary,
  sortOrder: 1,
});

const release = (
  version: string,
  releasedAt: string,
  title: string,
  ...items: readonly Item[]
): FeatureRelease => ({
  id: version,
  version,
  platform: version.startsWith('web-') ? 'web' : 'desktop',
  releasedAt,
  title,
  items,
});

/** Some news to try the pages with. */
export const practiceReleases: readonly FeatureRelease[] = [
  release(
    'web-v3.10',
    '2026-02-09',
    '剧本可以按场导出',
    item('feature', '短剧', '每一场单独成文件，台词和动作分开'),
    item('fix', '封面', '深色背景上的书名不再发灰'),
  ),
  release(
    'web-v3.12',
    '2026-03-10',
    '人物关系可以手动改了',
    item('fix', '引号', '粘贴旧稿时，直角引号不再变成弯引号'),
    item('improvement', '对话', '长回复边写边滚动，往上翻时不再被拉回底部'),
    item('improvement', '文件树', '重命名后仍停在原来的位置'),
    {
      ...item('feature', '章末字数', '每章末尾显示字数与阅读时间'),
      content: '字数按正文计算，标题和批注不算在内。',
      linkText: '查看说明',
      linkUrl: 'https://example.com/words',
      sortOrder: 2,
    },
    item('feature', '人物谱系', '拖开两个人，关系线跟着走'),
  ),
  release(
    'web-v3.11',
    '2026-02-24',
    '目标模式会停下来等你',
    item('feature', '目标模式', '每写完十章停一次，看过再往下写'),
    item('improvement', '审查', '一次看完一轮改动，按文件撤销'),
  ),
  release(
    'web-v3.9',
    '2026-01-20',
    '写作节奏有了日历',
    item('feature', '概览', '近十二周每天写了多少'),
  ),
  release(
    '1.4.0',
    '2026-03-01',
    '客户端更稳',
    item('fix', '断网', '断网时写下的字不再需要重新保存'),
  ),
];
