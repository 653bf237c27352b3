import { Sparkles } from 'lucide-react';
import { useEffect, useState } from 'react';
import { Button } from '../../kit/Button';
import { Dialog } from '../../kit/Dialog';
import { Icon } from '../../kit/Icon';
import { useAuthStore } from '../../stores/authStore';
import { isDialogOpen } from '../../stores/isDialogOpen';
import { atTypingPause } from '../../stores/quietMoment';
import { useDialogAnalytics } from '../../stores/useDialogAnalytics';
import {
  featureTourHighlights,
  featureTourUpdates,
  readFeatureTourRecord,
  shouldShowFeatureTour,
  writeFeatureTourRecord,
} from './featureTour';
import styles from './news.module.css';

const featureTourDelay = 1800;

/** Open from shortly after the sign-in until it is closed, once for each set of updates. */
function useFeatureTour() {
  const isSignedIn = useAuthStore(({ state }) => state.status === 'signed-in');
  const [isOpen, setIsOpen] = useState(false);
  useEffect(() => {
    if (!isSignedIn) return;
    let giveUp = () => {};
    const timer = setTimeout(() => {
      if (!shouldShowFeatureTour(readFeatureTourRecord())) return;
      giveUp = atTypingPause(() => setIsOpen(!isDialogOpen()));
    }, featureTourDelay);
    return () => {
      clearTimeout(timer);
      giveUp();
    };
  }, [isSignedIn]);
  const close = () => {
    writeFeatureTourRecord();
    setIsOpen(false);
  };
  return { isOpen, close };
}

const Brand = () => (
  <div className={styles.brand}>
    <p className={`fine ${styles.name}`}>INKLOOM</p>
    <h2>
      一句话开书，
      <br />
      一路写到完本
    </h2>
    <p>网文与短剧都能写的创作工作区：专家懂平台，工具接住从灵感到成稿的每一步。</p>
    <dl>
      {featureTourHighlights.map(({ title, note }) => (
        <div key={title}>
          <dt>{title}</dt>
          <dd>{note}</dd>
        </div>
      ))}
    </dl>
    <p className={`fine ${styles.both}`}>网页与客户端同一份项目</p>
  </div>
);

/** The first look around: what the workbench can do, and what is new in it. */
export function FeatureTourDialog() {
  const { isOpen, close } = useFeatureTour();
  useDialogAnalytics('feature_tour', isOpen);
  return (
    <Dialog
      open={isOpen}
      onOpenChange={(open) => !open && close()}
      title="Inkloom 功能速览"
      description="常驻能力与近期更新的快速介绍。"
      hasCloseButton={false}
      width={840}
      className={styles.tour}
    >
      <Brand />
      <div className={styles.news}>
        <h3 className="row-flex">
          <Icon of={Sparkles} />
          近期更新
        </h3>
        <p>这几项都能改变写作方式，下一本书就能用上。</p>
        <ul>
          {featureTourUpdates.map(({ title, tag, note }) => (
            <li key={title}>
              <b className="row-flex">
                {title}
                <span className="tag">{tag}</span>
              </b>
              {note}
            </li>
          ))}
        </ul>
        <Button tone="primary" isWide onClick={close}>
          开始创作
        </Button>
        <Button isWide onClick={close}>
          先看看
        </Button>
        <p className={`fine ${styles.foot}`}>关闭后不再自动弹出。</p>
      </div>
    </Dialog>
  );
}
