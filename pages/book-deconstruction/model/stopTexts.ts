import type { StopState } from './outcomeTexts';

const TEXTS = {
  stopped: { title: '任务已停止，检查点已保留', note: '已停止的批次与检查点已保留' },
  interrupted: { title: '这次运行被中断了', note: '运行被中断，已完成的批次与产物都保留' },
  failed: {
    title: '这次运行没有产出成品',
    note: '这次运行没有产出成品，原因与过程都在卡片和运行日志里',
  },
};

const UNFINISHED = {
  title: '这次运行没有跑完',
  note: '这次运行没有跑完，原因与过程都在卡片和运行日志里',
  headline: '已经写出的成品都留着，但还不完整。完整过程在运行日志里。',
};

/** What is said of a run that came to its end early. One that has left files does not say that it has none. */
export const stopTexts = ({ kind, headline }: StopState, artifactCount = 0) =>
  kind === 'failed' && artifactCount > 0 ? UNFINISHED : { ...TEXTS[kind], headline };
