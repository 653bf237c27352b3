import { ArrowUpRight } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import type { FeatureRelease } from '../../../shared/records/account';
import { Icon } from '../../kit/Icon';
import { groupReleaseItems, releaseDateLabel, releaseVersionLabel } from './releaseNotes';
import styles from './releases.module.css';

const ReleaseItem = ({ item }: { readonly item: FeatureRelease['items'][number] }) => (
  <li>
    {item.mediaUrl && <img src={item.mediaUrl} alt="" loading="lazy" />}
    <b>{item.title}</b>
    {item.summary && `：${item.summary}`}
    {item.content && <p>{item.content}</p>}
    {item.linkText && item.linkUrl && (
      <>
        {' '}
        <a href={item.linkUrl} target="_blank" rel="noopener noreferrer">
          {item.linkText}
          <Icon of={ArrowUpRight} size={12} />
        </a>
      </>
    )}
  </li>
);

const ReleaseSection = ({ release }: { readonly release: FeatureRelease }) => (
  <section data-version={release.version}>
    <h3>{release.title}</h3>
    {groupReleaseItems(release.items).map(({ category, label, items }) => (
      <div key={category}>
        <h4>{label}</h4>
        <ul>
          {items.map((item) => (
            <ReleaseItem key={item.id} item={item} />
          ))}
        </ul>
      </div>
    ))}
  </section>
);

const NEAR_TOP = 24;
const NEAR_END = 2;

const sectionsIn = (content: HTMLElement) => [
  ...content.querySelectorAll<HTMLElement>('[data-version]'),
];

/** The version that is being read: at the end of the text the last one, however short it is. */
function versionInSight(content: HTMLElement): string | undefined {
  const sections = sectionsIn(content);
  const { scrollTop, clientHeight, scrollHeight } = content;
  const isAtEnd = scrollTop > 0 && scrollTop + clientHeight >= scrollHeight - NEAR_END;
  const reached = isAtEnd
    ? sections.at(-1)
    : sections.findLast(({ offsetTop }) => offsetTop <= scrollTop + NEAR_TOP);
  return (reached ?? sections[0])?.dataset.version;
}

/** The releases of one platform, with the list of versions that follows the reading. */
export function ReleaseList({ releases }: { readonly releases: readonly FeatureRelease[] }) {
  const content = useRef<HTMLDivElement>(null);
  const frame = useRef(0);
  const isChosen = useRef(false);
  const [current, setCurrent] = useState(releases[0]?.version);
  useEffect(() => () => cancelAnimationFrame(frame.current), []);
  const follow = () => {
    cancelAnimationFrame(frame.current);
    frame.current = requestAnimationFrame(() => {
      if (content.current && !isChosen.current) setCurrent(versionInSight(content.current));
      isChosen.current = false;
    });
  };
  const show = (version: string) => {
    const sections = content.current ? sectionsIn(content.current) : [];
    const section = sections.find(({ dataset }) => dataset.version === version);
    content.current?.scrollTo({ top: section?.offsetTop });
    // One near the end cannot come to the top, and is the chosen one all the same.
    isChosen.current = true;
    setCurrent(version);
  };
  return (
    <div className={styles.releases}>
      <nav aria-label="版本列表">
        {releases.map((release) => (
          <button
            key={release.id}
            type="button"
            aria-current={release.version === current || undefined}
            onClick={() => show(release.version)}
          >
            <b className="num">{releaseVersionLabel(release)}</b>
            <small className="num">{releaseDateLabel(release.releasedAt)}</small>
          </button>
        ))}
      </nav>
      <div ref={content} className={styles.text} onScroll={follow}>
        {releases.map((release) => (
          <ReleaseSection key={release.id} release={release} />
        ))}
        <p className="faint">没有更多了</p>
      </div>
    </div>
  );
}
