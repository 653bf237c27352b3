import type { CSSProperties } from 'react';
import { grouped, twoDigits } from '../../../shared/numbers';
import type { DetectResult } from '../../../shared/records/account';
import { Button } from '../../kit/Button';
import style from './detect.module.css';
import { type DetectSegment, detectTone, labelsOf, sharesOf, tones } from './verdict';

function Overall({ result }: { readonly result: DetectResult }) {
  const { overall, charCount, segmentCount, chargedPoints, segments } = result;
  const score = overall?.aigcScore ?? 0;
  const { human, suspect, ai } = sharesOf(segments);
  const shares = { human, suspect, ai };
  const arcs = {
    '--human': `${human.percent}%`,
    '--suspect': `${human.percent + suspect.percent}%`,
  } as CSSProperties;
  return (
    <section className={style.overall}>
      <header>
        <h4>整体判定</h4>
        <span className="faint num">本次消耗 {chargedPoints} 点</span>
      </header>
      <div className={`fine muted ${style.ring}`} style={arcs}>
        <span>AI 概率</span>
        <b className="num">
          {(score * 100).toFixed(1)}
          <small>%</small>
        </b>
        <span>{labelsOf(score).overall}</span>
      </div>
      <ul className={style.legend}>
        {tones.map(({ tone, label }) => (
          <li key={tone} data-tone={tone}>
            <i />
            {label}
            <b className="num">{shares[tone].percent}%</b>
          </li>
        ))}
      </ul>
      <p>
        {grouped(charCount)} 字切成 {segmentCount} 段，其中 {human.count} 段偏人工、{suspect.count}{' '}
        段疑似、{ai.count} 段 AI 特征明显
      </p>
    </section>
  );
}

function Segments({
  segments,
  picked,
  onPick,
}: {
  readonly segments: readonly DetectSegment[];
  readonly picked?: number;
  readonly onPick: (segment: DetectSegment) => void;
}) {
  return (
    <section>
      <header>
        <h4>分段风险</h4>
        <span className="faint">点某一段可在左侧定位原文</span>
      </header>
      <div className={style.strip} aria-hidden="true">
        {segments.map(({ order, aigcScore, charCount }) => (
          <span key={order} data-tone={detectTone(aigcScore)} style={{ flex: charCount }}>
            <i />
            <small className="num">
              {twoDigits(order)} ·&nbsp;{aigcScore.toFixed(2)}
            </small>
          </span>
        ))}
      </div>
      <ul className={style.segments}>
        {segments.map((segment) => (
          <li key={segment.order}>
            <button
              type="button"
              data-tone={detectTone(segment.aigcScore)}
              aria-current={segment.order === picked || undefined}
              onClick={() => onPick(segment)}
            >
              <span className="num">{twoDigits(segment.order)}</span>
              <i />
              <span className="num grow">
                {grouped(segment.position[0] + 1)} – {grouped(segment.position[1])} 字
              </span>
              <span>{labelsOf(segment.aigcScore).label}</span>
              <span className="num">{segment.aigcScore.toFixed(4)}</span>
            </button>
          </li>
        ))}
      </ul>
    </section>
  );
}

/** What the detection found: as a whole, what to do about it, and segment by segment. */
export function DetectVerdict({
  result,
  picked,
  onPick,
  onRewrite,
}: {
  readonly result: DetectResult;
  readonly picked?: number;
  readonly onPick: (segment: DetectSegment) => void;
  readonly onRewrite: () => void;
}) {
  return (
    <>
      <Overall result={result} />
      <section className={style.next}>
        <div>
          <h4>下一步</h4>
          <p>
            把这段正文带进对话，交给「去AI味改写」按规则改一遍。改完的正文由你自己取用；要不要再测一次，也由你决定。
          </p>
        </div>
        <Button tone="primary" onClick={onRewrite}>
          优化 AI 味
        </Button>
      </section>
      <Segments segments={result.segments} picked={picked} onPick={onPick} />
    </>
  );
}
