import { twoDigits } from '../../../shared/numbers';

const labels = [
  '蓝漾漾',
  '叶叶',
  '小巫师',
  '圆眼镜',
  '金皇冠',
  '音乐家',
  '红毛线帽',
  '蝴蝶结',
  '海盗',
  '发芽',
  '小花',
  '探险家',
  '礼帽',
  '创可贴',
  '唱歌',
  '黄蝴蝶结',
  '睡帽',
  '国王',
];

/** The pictures that come with the pages. */
export const presetAvatars = labels.map((label, index) => ({
  id: `brillet-${twoDigits(index + 1)}`,
  label,
}));

export const presetAvatarPath = (id: string): string => `./avatars/preset/${id}.png`;

/** The service keeps a chosen preset as the address of its picture. */
export const presetIdOfAvatarUrl = (url: string | null): string | undefined =>
  presetAvatars.find(({ id }) => url?.endsWith(`/avatars/preset/${id}.png`))?.id;
