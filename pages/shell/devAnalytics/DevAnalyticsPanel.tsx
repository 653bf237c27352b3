import { Trash2 } from 'lucide-react';
import { useState } from 'react';
import type { AnalyticsEventInput } from '../../../shared/records/analytics';
import { bridge } from '../../bridge/bridge';
import { IconButton } from '../../kit/Button';
import { Switch } from '../../kit/Toggle';
import { useAnalyticsFeed } from '../../stores/analyticsFeed';
import styles from './devAnalytics.module.css';

const clock = new Intl.DateTimeFormat('zh-CN', { timeStyle: 'medium', hourCycle: 'h23' });

const timeLabel = (time: string | undefined): string =>
  time ? clock.format(new Date(time)) : '--:--:--';

const summaryOf = (properties: object): string =>
  Object.entries(properties)
    .slice(0, 2)
    .map(([key, value]) => `${key}: ${value}`)
    .join(' · ') || '无字段';

function EventRow({ event }: { readonly event: AnalyticsEventInput }) {
  const { eventId, eventName, occurredAt, sessionId = '--', runId, properties = {} } = event;
  const details = { eventId, occurredAt, sessionId, ...(runId && { runId }) };
  return (
    <details className={styles.event}>
      <summary>
        <b>{eventName}</b>
        <time className="num faint">{timeLabel(occurredAt)}</time>
        <span className="cut">{summaryOf(properties)}</span>
      </summary>
      <dl>
        {Object.entries(details).map(([name, value]) => (
          <div key={name}>
            <dt>{name}</dt>
            <dd>{value}</dd>
          </div>
        ))}
      </dl>
      <pre>{JSON.stringify(properties, null, 2)}</pre>
    </details>
  );
}

/** Every usage event of these pages as it happens, and whether this build may send them. */
export function DevAnalyticsPanel() {
  const { events, isPanelOpen, clear } = useAnalyticsFeed();
  const [isSending, setIsSending] = useState(window.quenda?.analyticsSendInDev ?? false);
  if (!isPanelOpen) return null;
  return (
    <aside className={`drawer ${styles.panel}`} aria-label="开发埋点">
      <header className={`row-flex fine muted ${styles.head}`}>
        <h2>
          开发埋点
          <span className="tag">DEV</span>
        </h2>
        <span className="grow" />
        远程发送
        <Switch
          label="控制开发环境埋点远程发送"
          isOn={isSending}
          onChange={async (isOn) => setIsSending(await bridge.setAnalyticsSendInDev(isOn))}
        />
        <IconButton
          icon={Trash2}
          title="清空埋点记录"
          disabled={events.length === 0}
          onClick={clear}
        />
      </header>
      <div className={styles.list}>
        {events.length === 0 ? (
          <p className="empty">
            <span>
              <b>还没有触发埋点</b>
              操作应用后，事件会实时出现在这里。
            </span>
          </p>
        ) : (
          <p className="faint">已触发 {events.length} 条，按时间倒序显示</p>
        )}
        {events.toReversed().map((event) => (
          <EventRow key={event.eventId} event={event} />
        ))}
      </div>
    </aside>
  );
}
