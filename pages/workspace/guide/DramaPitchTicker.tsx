import { ArrowRight, Pause, Play } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { DramaPitch, DramaPitchList } from '../../../shared/records/feeds';
import { bridge } from '../../bridge/bridge';
import { IconButton } from '../../kit/Button';
import { Icon } from '../../kit/Icon';
import { isWebAddress } from '../../reading/fileLinks';
import style from './guide.module.css';

function Pitch({ pitch }: { readonly pitch: DramaPitch }) {
  const { platform, preferences, pay, url } = pitch;
  return (
    <a
      href={isWebAddress(url) ? url : undefined}
      target="_blank"
      rel="noreferrer"
      title={`${platform} · ${preferences}`}
    >
      <b>{platform}</b>
      {preferences}
      <em>{pay}</em>
    </a>
  );
}

/** Who is looking for scripts of short dramas just now. */
export function DramaPitchTicker() {
  const [list, setList] = useState<DramaPitchList>();
  const [isPaused, setIsPaused] = useState(false);
  useEffect(() => {
    let isWanted = true;
    bridge.listDramaPitch().then(
      (answer) => isWanted && setList(answer),
      () => {},
    );
    return () => {
      isWanted = false;
    };
  }, []);
  if (!list || list.items.length === 0) return null;
  const pitches = list.items.map((pitch) => <Pitch key={pitch.id} pitch={pitch} />);
  return (
    <section className={style.ticker} aria-label="短剧收稿快讯">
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
      <a className="btn btn-quiet btn-small" href={list.allUrl} target="_blank" rel="noreferrer">
        全部
        <Icon of={ArrowRight} size={14} />
      </a>
    </section>
  );
}
