import { isStoryline } from '../../shared/dramaRoles';
import { sumOf } from '../../shared/numbers';
import type { DramaFacts, OverviewStage } from '../../shared/records/facts';
import { type DramaFile, withRole } from './dramaFiles';
import { countStorylineEvents } from './dramaTexts';

/** How far a short drama has come, stage by stage. */
export function buildDramaStages(files: readonly DramaFile[], drama: DramaFacts): OverviewStage[] {
  const settings = withRole(files, 'story', 'scenes').length;
  const characters = withRole(files, 'characters').length;
  const beats = withRole(files, 'beats');
  const storylines = beats.filter(({ name }) => isStoryline(name));
  const events = sumOf(storylines, ({ text }) => countStorylineEvents(text));
  const scripts = withRole(files, 'script').length;
  const scriptParts = [
    drama.scripted > 0 ? `${drama.scripted} 集` : scripts > 0 ? `${scripts} 份` : '',
    drama.shots > 0 ? `${drama.shots} 镜` : '',
  ].filter(Boolean);
  const { deliveryFiles, deliveryTotal } = drama;
  // Authors deliver more than the usual files, such as the lines of an advertisement.
  const delivered =
    deliveryTotal === undefined || deliveryFiles > deliveryTotal
      ? `${deliveryFiles}`
      : `${deliveryFiles}/${deliveryTotal}`;
  return [
    {
      id: 'settings',
      label: '设定',
      hint: '故事核与场景视觉',
      started: settings > 0,
      statusText: `${settings} 份`,
      targetPage: 'settings',
    },
    {
      id: 'characters',
      label: '人物库',
      hint: '主要角色一人一档',
      started: characters > 0,
      statusText: `${characters} 份`,
      targetPage: 'characters',
    },
    {
      id: 'storyline',
      label: '故事脉络',
      hint: '关键事件串联全剧，跨集节点搭粗纲',
      started: storylines.length > 0 && events >= 3,
      statusText: `${events} 个事件`,
      targetPage: 'episodes',
    },
    {
      id: 'episodes',
      label: '分集',
      hint: '逐集冲突、转折、卡点与预算',
      started: beats.length > 0,
      statusText: `${beats.length} 份`,
      targetPage: 'episodes',
    },
    {
      id: 'script',
      label: '剧本',
      hint: '逐集剧本与镜头意图',
      started: scriptParts.length > 0,
      statusText: scriptParts.join(' · ') || '未开始',
      targetPage: 'script',
    },
    {
      id: 'review',
      label: '审稿交付',
      hint: '审稿结论、红线与交付清单',
      started: drama.reviewed > 0 || drama.deliveryFiles > 0,
      statusText: `审 ${drama.reviewed} · 交 ${delivered}`,
      targetPage: 'script',
    },
  ];
}
