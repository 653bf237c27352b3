/*
 * Shows a run in progress: its percentage, four steps derived from that percentage, and buttons
 * for the log and for stopping. Everything is drawn from what useRunRecord returns; no progress is
 * kept here. Going back only switches the store's view to setup and does not touch the run.
 */
import { Check } from 'lucide-react';
import type { CSSProperties } from 'react';
import { Button } from '../../kit/Button';
import { Icon } from '../../kit/Icon';
import { ProgressBar } from '../../kit/ProgressBar';
import { openRunLog } from '../state/resultActions';
import { askStopRun } from '../state/runActions';
import { useWorkbench } from '../state/workbench';
import { BackButton } from './BackButton';
import style from './run.module.css';
import { scopeText, useRunRecord } from './useRunRecord';

/** A step is done when the run has come so far, in percent. */
const RUN_STEPS = [
  { label: '解析原文', detail: '建立章节索引', threshold: 20 },
  { label: '逐章提取', detail: '收集结构与角色线索', threshold: 65 },
  { label: '质量检查', detail: '核对覆盖和证据', threshold: 85 },
  { label: '整理成品', detail: '组织可浏览的模块', threshold: 100 },
];

/**
 * Each step's --share is its threshold less the one before, giving 20, 45, 20 and 15, which add up
 * to 100. The thresholds must therefore rise and end at 100.
 */
function Steps({ progress }: { readonly progress: number }) {
  // The first step whose threshold lies above the progress is the current one. At 70 that is the
  // third (85), with the first two ticked; at exactly 65 the second is already ticked. At 100
  // nothing is found, the index is -1 and no step is marked as current.
  const current = RUN_STEPS.findIndex(({ threshold }) => threshold > progress);
  return (
    <ol className={style.steps}>
      {RUN_STEPS.map(({ label, detail, threshold }, index) => (
        <li
          key={label}
          aria-current={index === current ? 'step' : undefined}
          style={{ '--share': threshold - (RUN_STEPS[index - 1]?.threshold ?? 0) } as CSSProperties}
        >
          <b>
            <i>
              {threshold <= progress ? <Icon of={Check} size={14} label="已完成" /> : index + 1}
            </i>
            {label}
          </b>
          <span>{detail}</span>
        </li>
      ))}
    </ol>
  );
}

/**
 * The record can be missing while the view is already up. Both buttons are then disabled, and the
 * title line drops whichever of book title and scope text is empty, so no stray separator is left.
 */
export function RunningView() {
  const { record, progress, bookTitle } = useRunRecord();
  return (
    <>
      <BackButton onClick={() => useWorkbench.setState({ view: 'setup' })}>
        返回项目（运行继续）
      </BackButton>
      <div className={`stack ${style.body}`}>
        <p className={style.badge}>
          <i className="dot" />
          运行中
        </p>
        <div className={style.head}>
          <div className="grow">
            <h2>正在拆解这本书</h2>
            <p className="muted">{[bookTitle, scopeText(record)].filter(Boolean).join(' · ')}</p>
          </div>
          <p className={`num ${style.figure}`}>
            {progress}
            <span>%</span>
          </p>
        </div>
        <ProgressBar label="拆解进度" percent={progress} className={style.thread} />
        <Steps progress={progress} />
        <div className={`row-flex ${style.foot}`}>
          <p>运行由主机持有，离开页面不会中断。停止会保留已通过的批次与检查点，之后可以继续。</p>
          <Button disabled={!record} onClick={() => record && openRunLog(record)}>
            查看运行日志
          </Button>
          <Button tone="danger" disabled={!record} onClick={askStopRun}>
            停止任务
          </Button>
        </div>
      </div>
    </>
  );
}
