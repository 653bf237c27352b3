import {
  Clapperboard,
  Image,
  Layers2,
  LibraryBig,
  type LucideIcon,
  Megaphone,
  PackagePlus,
  PenLine,
  ScrollText,
  Snowflake,
  TowerControl,
  Waves,
  Wrench,
} from 'lucide-react';
import type { ExpertRecord } from '../../shared/records/expert';
import type { SkillRecord } from '../../shared/records/skill';
import { classes } from '../kit/classes';
import { Icon, type IconSize } from '../kit/Icon';
import style from './skills.module.css';
import { tileTone, wordsOf } from './skillTexts';

const PLATFORMS: readonly (readonly [RegExp, string])[] = [
  [/番茄|fanqie/i, 'fanqie'],
  [/起点|qidian/i, 'qidian'],
  [/七猫|qimao/i, 'qimao'],
  [/知乎|zhihu/i, 'zhihu'],
  [/晋江|jjwxc|jinjiang/i, 'jinjiang'],
];

type IconRules = readonly (readonly [RegExp, LucideIcon])[];

const SKILL_ICONS: IconRules = [
  [/拆书|拆解|拆文|拆稿/, Layers2],
  [/短剧/, Clapperboard],
  [/短篇/, ScrollText],
  [/封面|漫画|人设|画风|视觉|设定卡|图文|美术/, Image],
  [/推书|推广|品牌|视频|营销|IP化/, Megaphone],
  [/下载|搜索|分章|工具/, Wrench],
  [/技能|create-skill/, PackagePlus],
];

const EXPERT_ICONS: IconRules = [
  [/雪花/, Snowflake],
  [/拆书|拆解|拆文|拆稿/, Layers2],
  [/灯塔/, TowerControl],
  [/涌现/, Waves],
  [/短剧/, Clapperboard],
  [/推书|推广|IP化|封面|漫画|视觉/, Megaphone],
  [/写作|正文/, PenLine],
];

/** The picture of whatever the words are about. */
function Mark({
  words,
  icons,
  otherwise,
  size = 20,
}: {
  readonly words: string;
  readonly icons: IconRules;
  readonly otherwise: LucideIcon;
  readonly size?: IconSize;
}) {
  const platform = PLATFORMS.find(([pattern]) => pattern.test(words))?.[1];
  if (platform) return <img src={`platforms/${platform}.png`} alt="" width={size} height={size} />;
  const drawing = icons.find(([pattern]) => pattern.test(words))?.[1] ?? otherwise;
  return <Icon of={drawing} size={size} />;
}

export const SkillIcon = ({
  skill,
  size,
}: {
  readonly skill: Pick<SkillRecord, 'name' | 'tags'>;
  readonly size?: IconSize;
}) => <Mark words={wordsOf(skill)} icons={SKILL_ICONS} otherwise={PenLine} size={size} />;

export const ExpertIcon = ({
  expert,
  size,
}: {
  readonly expert: ExpertRecord;
  readonly size?: IconSize;
}) => (
  <Mark
    words={[expert.name, ...expert.skillNames].join(' ')}
    icons={EXPERT_ICONS}
    otherwise={LibraryBig}
    size={size}
  />
);

/** The same as a small square, before a name. */
export const SkillTile = ({ skill }: { readonly skill: SkillRecord }) => (
  <span className={classes('apart', style.cloth, style.tile)} data-tone={tileTone(skill.name)}>
    <SkillIcon skill={skill} />
  </span>
);

export const ExpertAvatar = ({ expert }: { readonly expert: ExpertRecord }) => (
  <span className={classes('apart', style.cloth, style.tile)} data-tone={tileTone(expert.id)}>
    <ExpertIcon expert={expert} />
  </span>
);
