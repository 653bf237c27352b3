import type { RecordStatusKind } from '../model/artifacts';

export const STATUS: Readonly<Record<RecordStatusKind, readonly [text: string, tone: string]>> = {
  ok: ['已完成', 'is-success'],
  part: ['部分完成', 'is-warning'],
  run: ['进行中', 'is-accent'],
  stop: ['已停止', ''],
  fail: ['失败', 'is-danger'],
};

export const FORCED_HINT = '用户已知晓分章边界未收敛，仍选择继续';
