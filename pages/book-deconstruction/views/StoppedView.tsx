import { CircleAlert } from 'lucide-react';
import { Button } from '../../kit/Button';
import { classes } from '../../kit/classes';
import { Icon } from '../../kit/Icon';
import { LANDING } from '../../shell/keptFocus';
import { backToSetup, openRunLog, repeatRun, restart } from '../state/resultActions';
import { BackButton } from './BackButton';
import { IssueBanner } from './Issues';
import style from './run.module.css';
import { scopeText, useRunRecord } from './useRunRecord';
import { useStop } from './useStop';

const KEPT = [
  ['已通过批次保留', '继续时不用重跑。'],
  ['原文不用重新导入', '继续时只核对原文有没有被改过。'],
  ['已有材料可复用', '续拆接着已有记录往下写。'],
];

const UNEXPLAINED = '本次运行没有留下说明，可查看运行日志排查。';

/** A run that came to its end early, and the ways on from there. */
export function StoppedView() {
  const { record, bookTitle } = useRunRecord();
  const { stop, artifactCount, texts } = useStop();
  const isFailed = stop.kind === 'failed';
  const facts = [
    record?.taskName,
    bookTitle,
    scopeText(record),
    record && `批次 ${record.completedBatches}/${record.totalBatches}`,
    artifactCount !== undefined && `${artifactCount} 份成品`,
  ];
  return (
    <>
      <BackButton onClick={() => backToSetup()}>返回配置</BackButton>
      <div className={`stack ${style.body}`}>
        <p className={classes(style.badge, `is-${stop.tone}`)}>
          <Icon of={CircleAlert} size={14} />
          {stop.label}
        </p>
        <div className={style.head}>
          <div className="grow">
            <h2>{texts.title}</h2>
            <p className="muted">{texts.headline}</p>
          </div>
        </div>
        <p className="muted">{facts.filter(Boolean).join(' · ')}</p>
        {isFailed ? (
          <IssueBanner
            hasReason
            issues={[
              {
                id: 'run-stop',
                severity: 'blocking',
                title: '失败原因',
                detail: stop.detail ?? UNEXPLAINED,
                action: '按上面的原因把源头问题处理掉，再重新配置范围重跑。',
              },
            ]}
          />
        ) : (
          <ul className={style.kept}>
            {KEPT.map(([title, text]) => (
              <li key={title} className="fine muted">
                <b>{title}</b>
                {text}
              </li>
            ))}
          </ul>
        )}
        <div className={`row-flex ${style.foot}`}>
          {stop.kind === 'stopped' && (
            <Button tone="primary" {...LANDING} onClick={() => repeatRun(record?.id ?? null)}>
              继续拆剩余章节
            </Button>
          )}
          <Button
            tone={isFailed ? 'primary' : 'plain'}
            {...(stop.kind !== 'stopped' && LANDING)}
            onClick={() => (stop.kind === 'stopped' ? restart() : repeatRun(record?.id ?? null))}
          >
            {isFailed ? '重新配置范围重跑' : '重新开始'}
          </Button>
          <Button
            disabled={!artifactCount}
            title={artifactCount ? '查看这次已产出的成品' : '这次没有产出成品'}
            onClick={() => backToSetup(record?.id)}
          >
            查看已完成结果
          </Button>
          <Button tone="quiet" disabled={!record} onClick={() => record && openRunLog(record)}>
            查看运行日志
          </Button>
        </div>
      </div>
    </>
  );
}
