import type { OverviewStage, OverviewTodo } from '../../shared/records/facts';
import { simplified } from '../../shared/simplified';
import type { CountedFile } from './countedFiles';

interface StageDefinition extends Pick<OverviewStage, 'id' | 'label' | 'hint' | 'targetPage'> {
  /** A document belongs to the stage when its path holds one of these texts. */
  readonly outputs: readonly string[];
  readonly counted: string;
  readonly unit: string;
  /** What is missing while the stage has nothing. */
  readonly artifact: string;
}

const STAGES: readonly StageDefinition[] = [
  {
    id: 'idea',
    label: '创意',
    hint: '把一句话点子定成可写的立项稿',
    outputs: ['立项', '创意'],
    counted: '立项稿',
    unit: '份',
    targetPage: 'overview',
    artifact: '立项稿',
  },
  {
    id: 'world',
    label: '世界观',
    hint: '定世界的规则、地图与基调',
    outputs: ['设定', '世界', '设计库'],
    counted: '设定文档',
    unit: '份',
    targetPage: 'settings',
    artifact: '设定文档',
  },
  {
    id: 'characters',
    label: '人物库',
    hint: '给主要人物一人一档',
    outputs: ['人物', '角色', '人物库'],
    counted: '人物文档',
    unit: '份',
    targetPage: 'characters',
    artifact: '人物档案',
  },
  {
    id: 'plot',
    label: '剧情大纲',
    hint: '卷纲、幕纲到章纲，排好要写的剧情',
    outputs: ['大纲', '细纲', '章纲', '卷纲', '幕白描', '主线结构', '剧情库'],
    counted: '大纲文档',
    unit: '份',
    targetPage: 'plot',
    artifact: '卷纲与章纲',
  },
  {
    id: 'manuscript',
    label: '正文',
    hint: '一章一章把书写出来',
    outputs: [],
    counted: '章节',
    unit: '章',
    targetPage: 'manuscript',
    artifact: '章节',
  },
];

/** How far the work has come, stage by stage, and what is still missing. */
export function buildStages(
  files: readonly CountedFile[],
  chapterCount: number,
): { readonly stages: OverviewStage[]; readonly todos: OverviewTodo[] } {
  // The title of a chapter may hold any of these texts.
  const documents = files
    .filter(({ kind }) => kind !== 'state' && kind !== 'manuscript')
    .map(({ relativePath }) => simplified(relativePath));
  const counted = STAGES.map((stage) => ({
    stage,
    count:
      stage.id === 'manuscript'
        ? chapterCount
        : documents.filter((path) => stage.outputs.some((output) => path.includes(output))).length,
  }));
  return {
    stages: counted.map(({ stage, count }) => ({
      id: stage.id,
      label: stage.label,
      hint: stage.hint,
      started: count > 0,
      statusText: count > 0 ? `${stage.counted} ${count} ${stage.unit}` : '',
      targetPage: stage.targetPage,
    })),
    todos: counted
      .filter(({ count }) => count === 0)
      .map(({ stage }) => ({
        id: stage.id,
        label: `${stage.label}：还缺${stage.artifact}`,
        note: `口径：项目文件夹里没有${stage.artifact}类文件`,
        targetPage: stage.targetPage,
      })),
  };
}
