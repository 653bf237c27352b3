import { ArrowRight, Pause, Play } from 'lucide-react';
import { useState } from 'react';
import type { DramaPitch } from '../../../shared/records/feeds';
import { bridge } from '../../bridge/bridge';
import { Button, IconButton } from '../../kit/Button';
import { Icon } from '../../kit/Icon';
import { openWebPage } from '../../stores/openWebPage';
import { useReading } from '../../stores/useReading';
import style from './guide.module.css';

function Pitch({ pitch }: { readonly pitch: DramaPitch }) {
  const { platform, preferences, pay, url } = pitch;
  return (
    <button
      type="button"
      title={`${platform} · ${preferences}`}
      onClick={() => openWebPage(url, `${platform} · 短剧收稿`)}
    >
      <b>{platform}</b>
      {preferences}
      <em>{pay}</em>
    </button>
  );
}

/** Who is looking for scripts of short dramas just now. */
export function DramaPitchTicker() {
  const { value: list } = useReading(bridge.listDramaPitch);
  const [isPaused, setIsPaused] = useState(false);
  if (!list || list.items.length === 0) return null;
  const pitches = list.items.map((pitch) => <Pitch key={pitch.id} pitch={pitch} />);
  return (
    <section className={`row-flex fine muted ${style.ticker}`} aria-label="短剧收稿快讯">
      <span className={style.tickerLabel}>
        <i className="dot" />
        短剧收稿
      </span>
      <div className={style.strip}>
        <div className={style.loop} data-paused={isPaused || undefined}>
          <div>{pitches}</div>
          {/* The same once more, so that the loop has no seam. */}
          <div aria-hidden="true" inert>
            {pitches}
          </div>
        </div>
      </div>
      <IconButton
        className={style.pause}
        icon={isPaused ? Play : Pause}
        title={isPaused ? '继续滚动' : '暂停滚动'}
        isSmall
        onClick={() => setIsPaused(!isPaused)}
      />
      <Button tone="quiet" isSmall onClick={() => openWebPage(list.allUrl, '短剧收稿')}>
        全部
        <Icon of={ArrowRight} size={14} />
      </Button>
    </section>
  );
}
